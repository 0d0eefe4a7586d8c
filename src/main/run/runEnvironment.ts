import { homedir } from 'node:os';
import { join } from 'node:path';
import type { RunEnvironment } from './runRecords.ts';

/** The status bits of a keychain: the first says that it is unlocked, the others only that it may be used then. */
const UNLOCKED_BIT = 1;

export type KeychainStatus = 'locked' | 'unlocked' | 'absent';

/** The keychain of the account itself. The system's default one can be another, unlocked while this stays locked. */
export function accountKeychainPath(home = homedir()): string {
  return join(home, 'Library', 'Keychains', 'login.keychain-db');
}

// Waits for the app on a Mac.
export function keychainLockFromFlags(flags: number): KeychainStatus {
  return flags & UNLOCKED_BIT ? 'unlocked' : 'locked';
}

/** What a run sees of its surroundings. Only a Mac has a keychain to ask for, through a host that can read it. */
export async function runEnvironment(
  platform: NodeJS.Platform,
  env: Readonly<Record<string, string | undefined>>,
  ownDisplay: boolean,
  readKeychain?: (path: string) => Promise<KeychainStatus>,
): Promise<RunEnvironment> {
  if (platform === 'darwin') {
    const keychain = await readKeychain?.(accountKeychainPath());
    return { display: 'unknown', keychain: keychain ?? 'not-applicable' };
  }
  const display = ownDisplay ? 'own' : env.DISPLAY ? 'session' : 'none';
  return { display, keychain: 'not-applicable' };
}
