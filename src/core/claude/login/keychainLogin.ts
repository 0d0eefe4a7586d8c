import type { HostKeychain, HostKeychainFind, HostKeychainRead } from '../../host.ts';
import { type ClaudeQuotaAuth, parseCredential } from './credential.ts';
import {
  classifyKeychainValueError,
  KEYCHAIN_STATUS,
  type KeychainReason,
  saysTimedOut,
} from './keychainReason.ts';

type Environment = Readonly<Record<string, string | undefined>>;
type Found = Extract<HostKeychainFind, { outcome: 'found' }>;

export type KeychainLogin =
  | { readonly state: 'present'; readonly auth: ClaudeQuotaAuth; readonly written: string }
  | { readonly state: 'absent' }
  | { readonly state: 'unreadable'; readonly reason: KeychainReason };

export interface KeychainReadOptions {
  readonly env: Environment;
  /** The person asked for this read, so the system may show its dialogs. */
  readonly allowPrompt?: boolean;
  /** Never answers from memory. */
  readonly fresh?: boolean;
}

/** One item for the computer, never one for an account or a folder. */
export function keychainServiceFor(): string {
  return 'Claude Code-credentials';
}

/** The name under which the client keys its item. */
export function keychainAccountName({ USER }: Environment): string {
  return USER !== undefined && /^[\w.@-]+$/.test(USER) ? USER : 'claude-code-user';
}

/**
 * The login in the macOS Keychain. Reading its value can raise a dialog, so that is spent only where the answer can
 * have changed, and never again behind the person's back once they declined it.
 */
export class KeychainLoginReader {
  #remembered: { readonly modifiedAt: string; readonly auth: ClaudeQuotaAuth } | undefined;
  /** Why no value is read until the person asks. */
  #held: KeychainReason | undefined;

  get isHeld(): boolean {
    return this.#held !== undefined;
  }

  async read(keychain: HostKeychain, options: KeychainReadOptions): Promise<KeychainLogin> {
    if (options.allowPrompt) this.#held = undefined;
    if (this.#held !== undefined) return unreadable(this.#held);
    const item = await findItem(keychain, options.env);
    if (item.outcome === 'absent') return { state: 'absent' };
    if (item.outcome === 'failed') return unreadable(classifyKeychainValueError(item));
    const known = this.#remembered;
    const mayRemember = !options.allowPrompt && !options.fresh;
    if (mayRemember && known !== undefined && known.modifiedAt === item.modifiedAt) {
      return { state: 'present', auth: known.auth, written: known.modifiedAt };
    }
    if (!item.locked) return this.#readValue(keychain, item, options);
    if (!options.allowPrompt) return unreadable('keychain_locked');
    return this.#readLocked(keychain, item, options);
  }

  async #readLocked(
    keychain: HostKeychain,
    item: Found,
    options: KeychainReadOptions,
  ): Promise<KeychainLogin> {
    if (keychain.unlockKeychain === undefined) {
      const login = await this.#readValue(keychain, item, options);
      const refused = login.state === 'unreadable' && login.reason === 'keychain_access_denied';
      if (!refused) return login;
      this.#held = undefined;
      return unreadable('keychain_locked');
    }
    const unlocked = await keychain.unlockKeychain({ ...queryOf(item, options.env), interactive: true });
    if (unlocked.outcome === 'unlocked') return this.#readValue(keychain, item, options);
    const { code, message } = unlocked;
    if (code === KEYCHAIN_STATUS.itemNotFound) return { state: 'absent' };
    if (code === KEYCHAIN_STATUS.interactionNotAllowed) return unreadable('keychain_no_interactive_session');
    return unreadable(
      code !== undefined || saysTimedOut(message) ? 'keychain_locked' : 'keychain_unavailable',
    );
  }

  async #readValue(
    keychain: HostKeychain,
    item: Found,
    options: KeychainReadOptions,
  ): Promise<KeychainLogin> {
    const interactive = options.allowPrompt === true;
    const read = await keychain.readGenericPassword({ ...queryOf(item, options.env), interactive });
    if (read.outcome === 'absent') return { state: 'absent' };
    if (read.outcome === 'failed') return this.#refuse(failedRead(read, interactive));
    let auth: ClaudeQuotaAuth | undefined;
    try {
      auth = parseCredential(read.value);
    } catch {
      return this.#refuse('keychain_unreadable');
    }
    if (auth === undefined) return { state: 'absent' };
    const { modifiedAt } = item;
    if (modifiedAt !== undefined) this.#remembered = { modifiedAt, auth };
    return { state: 'present', auth, written: modifiedAt ?? '' };
  }

  #refuse(reason: KeychainReason): KeychainLogin {
    if (reason === 'keychain_access_denied' || reason === 'keychain_unreadable') this.#held = reason;
    return unreadable(reason);
  }
}

/** The item under the person's account name, else under any: the client may have keyed it otherwise. */
async function findItem(keychain: HostKeychain, env: Environment): Promise<HostKeychainFind> {
  const service = keychainServiceFor();
  for (const query of [{ service, account: keychainAccountName(env) }, { service }]) {
    const found = await keychain.findGenericPassword(query);
    const isMissing = found.outcome === 'failed' && found.code === KEYCHAIN_STATUS.itemNotFound;
    if (found.outcome !== 'absent' && !isMissing) return found;
  }
  return { outcome: 'absent' };
}

function queryOf({ account }: Found, env: Environment) {
  return { service: keychainServiceFor(), account: account ?? keychainAccountName(env) };
}

/** A host keeps back the dialog of a background read by itself, which only says that access isn't granted yet. */
function failedRead(
  failure: Extract<HostKeychainRead, { outcome: 'failed' }>,
  interactive: boolean,
): KeychainReason {
  const reason = classifyKeychainValueError(failure);
  return reason === 'keychain_no_interactive_session' && !interactive ? 'keychain_needs_grant' : reason;
}

function unreadable(reason: KeychainReason): KeychainLogin {
  return { state: 'unreadable', reason };
}
