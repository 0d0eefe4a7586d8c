// Waits for the app on a Mac: the calls of its Security framework behind `DarwinKeychainApi` were run by nobody yet.

import { keychainServiceFor } from '../../../core/claude/login/keychainLogin.ts';
import type { HostKeychain, HostKeychainFailure, HostKeychainUnlockOutcome } from '../../../core/host.ts';

/** What the Security framework answers, where the app does something with it. */
export const KEYCHAIN_STATUS = {
  done: 0,
  notFound: -25_300,
  mayNotAsk: -25_308,
} as const;
const MAY_NOT_ASK = 'User interaction is not allowed.';

/** An item without its value, which needs no dialog. */
export interface KeychainPresence {
  readonly status: number;
  readonly modifiedAt?: string;
  readonly account?: string;
  /** Absent where it could not be told. */
  readonly locked?: boolean;
  /** The keychain file that holds it. */
  readonly keychain?: string;
}

/** The framework's calls, each as it is. */
export interface DarwinKeychainApi {
  /** Whether the system may show a dialog for the calls that follow. */
  setUserInteractionAllowed(allowed: boolean): void;
  presence(service: string, account?: string): KeychainPresence;
  readGenericPassword(
    service: string,
    account?: string,
  ): { readonly status: number; readonly value?: string };
  claudeItemTrustsAppleTool(service: string, account?: string): boolean;
  /** The framework's own words for a status. */
  words(status: number): string;
}

export interface KeychainHelpers {
  /** Has the system ask for the password of one keychain file, and answers the status. */
  readonly unlock?: (keychain: string) => Promise<number>;
  /** Reads the item of the Claude client with Apple's own tool, which that client trusts. */
  readonly appleRead?: (
    service: string,
    account?: string,
  ) => Promise<{ readonly kind: 'value'; readonly value: string } | 'incomplete'>;
}

/**
 * Reads other programs' passwords. Only a missing item is ever absent, since that signs the computer out; and nothing that
 * the person didn't ask for opens a dialog.
 */
export function createDarwinKeychain(
  api: DarwinKeychainApi | undefined,
  { unlock, appleRead }: KeychainHelpers = {},
): Required<HostKeychain> {
  const failed = (status: number): HostKeychainFailure => ({
    outcome: 'failed',
    code: status,
    message: api?.words(status) ?? '',
  });
  const notBound: HostKeychainFailure = { outcome: 'failed', message: 'The keychain can not be reached.' };
  return {
    findGenericPassword: async ({ service, account }) => {
      if (!api) return notBound;
      api.setUserInteractionAllowed(false);
      const { status, keychain: _, ...found } = api.presence(service, account);
      if (status === KEYCHAIN_STATUS.notFound) return { outcome: 'absent' };
      return status === KEYCHAIN_STATUS.done ? { outcome: 'found', ...found } : failed(status);
    },
    readGenericPassword: async ({ service, account, interactive = false }) => {
      if (!api) return notBound;
      api.setUserInteractionAllowed(interactive);
      const isOpen = api.presence(service, account).locked === false;
      if (appleRead && isOpen && service === keychainServiceFor()) {
        if (api.claudeItemTrustsAppleTool(service, account)) {
          const read = await appleRead(service, account);
          if (read !== 'incomplete') return { outcome: 'value', value: read.value };
          return { outcome: 'failed', message: 'The read did not finish.' };
        }
        // The look at who is trusted forbade dialogs.
        api.setUserInteractionAllowed(interactive);
      }
      const { status, value = '' } = api.readGenericPassword(service, account);
      if (status === KEYCHAIN_STATUS.notFound) return { outcome: 'absent' };
      return status === KEYCHAIN_STATUS.done ? { outcome: 'value', value } : failed(status);
    },
    unlockKeychain: async ({ service, account, interactive }) => {
      if (!interactive) return mayNotAsk();
      if (!api) return notBound;
      // The first touch of the store decides whether this process may ever show the dialog.
      api.setUserInteractionAllowed(true);
      const { status, locked, keychain } = api.presence(service, account);
      if (status !== KEYCHAIN_STATUS.done) return failed(status);
      if (locked === false) return { outcome: 'unlocked' };
      if (!unlock || keychain === undefined) return mayNotAsk();
      const unlocked = await unlock(keychain);
      return unlocked === KEYCHAIN_STATUS.done ? { outcome: 'unlocked' } : failed(unlocked);
    },
  };
}

/** What a call that nobody asked for gets in place of a dialog. */
export function mayNotAsk(): HostKeychainUnlockOutcome {
  return { outcome: 'failed', code: KEYCHAIN_STATUS.mayNotAsk, message: MAY_NOT_ASK };
}
