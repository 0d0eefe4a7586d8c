/*
 * Answers the app's requests about code hosts: listing a host's projects, viewing the sign-ins,
 * signing in and signing out. Listing goes through the forges, while the other three go to the
 * sign-ins.
 */
import { forgesHostUnknown } from '../../shared/i18n/messages.ts';
import type { SignIns } from '../accounts/signIns.ts';
import { handlers, OK } from '../dispatcher/handlers.ts';
import type { HomeForges } from './homeForges.ts';
import type { ForgeSignIns } from './signIns/forgeSignIns.ts';
import { signInToHost } from './signIns/signInDialog.ts';

export interface ForgeServices {
  readonly forges: Pick<HomeForges, 'accountForge' | 'kindOf'>;
  readonly forgeSignIns: ForgeSignIns;
  /** Talks with the person who signs in. */
  readonly signIns: Pick<SignIns, 'run'>;
}

export function forgeHandlers({ forges, forgeSignIns, signIns }: ForgeServices) {
  return handlers({
    'amx:forges:projects': async (host) => {
      // Has to come before accountForge, which takes a host of unknown kind for a GitHub one and
      // would ask it as such.
      if (forges.kindOf(host) === undefined) throw new Error(forgesHostUnknown());
      const { projects, complete } = await forges.accountForge(host).listProjects();
      return { projects: [...projects], complete };
    },
    'amx:forges:view': () => forgeSignIns.view(),
    'amx:forges:sign-in': async (host, { signInId, kind }) => {
      // Awaited, so a sign-in that fails rejects the request instead of answering OK.
      await signIns.run((person) => signInToHost(forgeSignIns, { host, kind }, person), signInId);
      return OK;
    },
    'amx:forges:sign-out': (host) => {
      forgeSignIns.signOut(host);
      return OK;
    },
  });
}
