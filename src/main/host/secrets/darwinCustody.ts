// Waits for the app on a Mac: the calls of its Security framework behind `DarwinCustodyApi` were run by nobody yet.

import type { CustodyRead, CustodySlot, SecretCustody } from '../../../core/host.ts';
import { KEYCHAIN_STATUS } from '../keychain/darwinKeychain.ts';

interface CustodyAnswer {
  readonly status: number;
  readonly bytes?: Uint8Array;
}

/** The framework's calls on the account's own login keychain, each as it is. */
export interface DarwinCustodyApi {
  setUserInteractionAllowed(allowed: boolean): void;
  read(service: string, account: CustodySlot): CustodyAnswer;
  /** The same call on another thread, since it may wait for the person. */
  readOffThread(service: string, account: CustodySlot): Promise<CustodyAnswer>;
  write(service: string, account: CustodySlot, bytes: Uint8Array): number;
  remove(service: string, account: CustodySlot): number;
}

/** A locked keychain would have to ask for its password. */
const LOCKED: ReadonlySet<number> = new Set([KEYCHAIN_STATUS.mayNotAsk]);

/** Keeps the app's records in the login keychain, one item a slot. */
export function darwinSecretCustody(
  api: DarwinCustodyApi | undefined,
  { service, interactive = false }: { readonly service: string; readonly interactive?: boolean },
): SecretCustody {
  const refusal = (status: number) => (LOCKED.has(status) ? 'locked' : 'unavailable');
  return {
    read: async (slot): Promise<CustodyRead> => {
      if (!api) return { kind: 'unavailable' };
      try {
        api.setUserInteractionAllowed(interactive);
        const { status, bytes } = interactive
          ? await api.readOffThread(service, slot)
          : api.read(service, slot);
        if (status === KEYCHAIN_STATUS.done && bytes) return { kind: 'value', bytes };
        return { kind: status === KEYCHAIN_STATUS.notFound ? 'absent' : refusal(status) };
      } catch {
        return { kind: 'unavailable' };
      }
    },
    write: async (slot, bytes) => {
      if (!api) return 'unavailable';
      try {
        api.setUserInteractionAllowed(interactive);
      } catch {
        return 'unavailable';
      }
      const copy = Uint8Array.from(bytes);
      try {
        const status = api.write(service, slot, copy);
        return status === KEYCHAIN_STATUS.done ? 'stored' : refusal(status);
      } catch {
        throw new Error('The keychain did not answer, so the write outcome is unknown.');
      } finally {
        copy.fill(0);
      }
    },
    remove: async (slot) => {
      if (!api) return 'unavailable';
      try {
        api.setUserInteractionAllowed(interactive);
        const status = api.remove(service, slot);
        if (status === KEYCHAIN_STATUS.done) return 'removed';
        return status === KEYCHAIN_STATUS.notFound ? 'absent' : refusal(status);
      } catch {
        return 'unavailable';
      }
    },
  };
}
