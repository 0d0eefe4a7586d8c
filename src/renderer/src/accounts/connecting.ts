import type { ForgeKind } from '../../../shared/forge/forgeKinds.ts';
import type { AccountView, ProviderView } from '../../../shared/records/account.ts';
import { SignIn, type SignInApi, type SignInView } from './signIn.ts';

/** What the window's connect step shows: a choice of ways to sign in, or the sign-in itself. */
export interface ConnectStep {
  readonly choosing: ProviderView | null;
  readonly signIn: SignInView | null;
}

export const NO_STEP: ConnectStep = { choosing: null, signIn: null };

export interface Connecting {
  /** Connects an account of a provider; where there are several ways, the person picks one first. */
  readonly connect: (provider: ProviderView) => void;
  readonly signInAgain: (account: Pick<AccountView, 'id' | 'kind' | 'providerId'>) => void;
  /** Signs in to a code host; the kind is for one that isn't known yet. */
  readonly signInToHost: (host: string, kind?: ForgeKind) => void;
  /** Uses a saved reset of the account, with a sign-in to Codex where that needs one. */
  readonly useSavedReset: (account: Pick<AccountView, 'id' | 'providerId'>) => void;
  /** From now on the app uses the account's saved resets by itself. */
  readonly turnOnSavedResets: (account: Pick<AccountView, 'id' | 'providerId'>) => void;
  readonly pick: (way: ProviderView['signIn'][number]) => void;
  readonly answer: (words: string) => void;
  readonly again: () => void;
  readonly cancel: () => void;
}

/** The window's one connect step, which goes on while another screen shows. */
export function createConnecting(api: SignInApi, show: (step: ConnectStep) => void): Connecting {
  let choosing: ProviderView | null = null;
  const signIn = new SignIn({ api, show: (view) => show({ choosing: null, signIn: view }) });
  const choose = (provider: ProviderView | null) => {
    choosing = provider;
    signIn.cancel();
    show({ choosing, signIn: null });
  };
  const withSavedReset = (
    { id, providerId }: Pick<AccountView, 'id' | 'providerId'>,
    savedReset: 'now' | 'on-their-own',
  ) => void signIn.begin({ providerId, type: 'oauth', accountId: id, savedReset });
  return {
    connect(provider) {
      const [way, ...others] = provider.signIn;
      if (way === undefined) return;
      if (others.length > 0) choose(provider);
      else void signIn.begin({ providerId: provider.id, type: way });
    },
    signInAgain({ id, kind, providerId }) {
      const type = kind === 'api_key' ? 'api_key' : 'oauth';
      void signIn.begin({ providerId, type, accountId: id });
    },
    signInToHost(host, kind) {
      void signIn.begin({ providerId: host, type: 'code-host', kind });
    },
    useSavedReset: (account) => withSavedReset(account, 'now'),
    turnOnSavedResets: (account) => withSavedReset(account, 'on-their-own'),
    pick(way) {
      if (choosing) void signIn.begin({ providerId: choosing.id, type: way });
    },
    answer: (words) => void signIn.answer(words),
    again: () => void signIn.again(),
    cancel: () => choose(null),
  };
}
