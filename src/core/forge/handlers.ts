import { forgesEnterCode, forgesHostUnknown } from '../../shared/i18n/messages.ts';
import type { SignIns } from '../accounts/signIns.ts';
import { handlers, OK } from '../dispatcher/handlers.ts';
import type { HomeForges } from './homeForges.ts';
import type { ForgeSignIns } from './signIns/forgeSignIns.ts';

export interface ForgeServices {
  readonly forges: Pick<HomeForges, 'accountForge' | 'kindOf'>;
  readonly forgeSignIns: ForgeSignIns;
  /** Talks with the person who signs in. */
  readonly signIns: Pick<SignIns, 'run'>;
}

export function forgeHandlers({ forges, forgeSignIns, signIns }: ForgeServices) {
  return handlers({
    'amx:forges:projects': async (host) => {
      if (forges.kindOf(host) === undefined) throw new Error(forgesHostUnknown());
      const { projects, complete } = await forges.accountForge(host).listProjects();
      return { projects: [...projects], complete };
    },
    'amx:forges:view': () => forgeSignIns.view(),
    'amx:forges:sign-in': async (host, { signInId }) => {
      await signIns.run(({ stopped, notify }) => {
        return forgeSignIns.signInWithCode(host, {
          stopped,
          showCode({ userCode, verificationUri: url, lifeMs }) {
            const message = forgesEnterCode({ host: new URL(url).host });
            const expiresAt = Date.now() + lifeMs;
            notify({ kind: 'device_code', signInId, providerId: host, message, userCode, url, expiresAt });
          },
        });
      }, signInId);
      return OK;
    },
    'amx:forges:sign-in-program': (host) => forgeSignIns.signInWithCli(host),
    'amx:forges:sign-in-key': (signIn) => forgeSignIns.signInWithKey(signIn),
    'amx:forges:sign-out': (host) => {
      forgeSignIns.signOut(host);
      return OK;
    },
  });
}
