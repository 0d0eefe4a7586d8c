import { createHash } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { CredentialStamp } from '../../../shared/records/account.ts';
import type { HostKeychain } from '../../host.ts';
import { type ClaudeQuotaAuth, parseCredential } from './credential.ts';
import { type ClaudeStoreIdentity, readClaudeIdentity } from './identity.ts';
import { type KeychainLogin, KeychainLoginReader } from './keychainLogin.ts';
import type { KeychainReason } from './keychainReason.ts';

type Environment = Readonly<Record<string, string | undefined>>;

/** One read of the computer's Claude login. What can't be read is never taken for absent. */
export type ClaudeStoreRead =
  | {
      readonly state: 'present';
      readonly auth: ClaudeQuotaAuth;
      readonly identity: ClaudeStoreIdentity;
      /** Changes with every rewrite of the credential, and tells nothing of it. */
      readonly written: string;
    }
  | { readonly state: 'absent' }
  /** Without a reason when the plain file could not be read. */
  | { readonly state: 'unreadable'; readonly reason?: KeychainReason };

export interface ClaudeStoreOptions {
  /** Absent where the plain file alone decides. */
  readonly keychain?: HostKeychain | undefined;
  readonly env?: Environment;
  readonly now?: number;
  /** The person asked for this read: the system may show its dialogs. */
  readonly allowPrompt?: boolean;
  /** Looks into the Keychain also when the plain file holds a live credential. */
  readonly preferKeychain?: boolean;
  /** Never answers from a remembered credential, as the reads around a renewal need it. */
  readonly fresh?: boolean;
}

const readers = new Map<string, KeychainLoginReader>();

/** Reads the login that the client keeps for this computer, and never writes it. */
export async function readClaudeStore(
  configDir: string,
  options: ClaudeStoreOptions = {},
): Promise<ClaudeStoreRead> {
  const { keychain, env = process.env, now = Date.now(), preferKeychain = false } = options;
  const file = readPlainFile(configDir);
  if (file === 'unreadable') return { state: 'unreadable' };
  const isLive = file !== undefined && (file.auth.expiresAt === undefined || file.auth.expiresAt > now);
  const present = (login: PlainLogin): ClaudeStoreRead => ({
    state: 'present',
    ...login,
    identity: readClaudeIdentity(configDir, env),
  });
  if (keychain === undefined || (isLive && !preferKeychain)) {
    return file === undefined ? { state: 'absent' } : present(file);
  }
  const login = await readerOf(configDir).read(keychain, { ...options, env });
  if (login.state === 'present') return present(login);
  // The item is gone, or another source is live: an expired token can still be renewed.
  if (file !== undefined && (isLive || login.state === 'absent')) return present(file);
  return login;
}

/** Whether background reads have stopped asking the Keychain until the person does. */
// Waits for the app on a Mac.
export function isKeychainLocked(configDir: string): boolean {
  return readers.get(configDir)?.isHeld ?? false;
}

/** What tells logins and their rewrites apart, and reveals neither. */
export function claudeCredentialStamp(read: ClaudeStoreRead): CredentialStamp {
  if (read.state !== 'present') return {};
  const { accountUuid = '', organizationUuid = '' } = read.identity;
  const written = read.written === '' ? {} : { written: read.written };
  if (accountUuid === '' && organizationUuid === '') return written;
  const login = createHash('sha256').update(`${accountUuid}\n${organizationUuid}`).digest('hex');
  return { login: login.slice(0, 16), ...written };
}

type PlainLogin = Pick<Extract<KeychainLogin, { state: 'present' }>, 'auth' | 'written'>;

function readPlainFile(configDir: string): PlainLogin | undefined | 'unreadable' {
  const path = join(configDir, '.credentials.json');
  try {
    const auth = parseCredential(readFileSync(path, 'utf8'));
    return auth && { auth, written: String(statSync(path).mtimeMs) };
  } catch (error) {
    return error instanceof Error && 'code' in error && error.code === 'ENOENT' ? undefined : 'unreadable';
  }
}

function readerOf(configDir: string): KeychainLoginReader {
  const reader = readers.get(configDir) ?? new KeychainLoginReader();
  readers.set(configDir, reader);
  return reader;
}
