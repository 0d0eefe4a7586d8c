import { rmSync } from 'node:fs';
import { z } from 'zod';
import type { MachineLoginOutcome } from '../accounts/accountBackend.ts';
import { RecordFile } from '../common/recordFile.ts';
import type { RunClaude } from './client/run.ts';
import { type ClaudeStoreRead, claudeCredentialStamp } from './login/store.ts';
import { runExclusiveStoreTask } from './storeLease.ts';

/**
 * Says in an account's folder that the app itself made this computer's Claude login, and which login that was. Only such
 * a login is ever signed out by the app.
 */
export const MADE_LOGIN_FILE = 'made-login.json';

/** The key by which logins are told apart, when it is known; it reveals nothing of one. */
const madeLoginSchema = z.object({ login: z.string().optional() });
type MadeLogin = z.infer<typeof madeLoginSchema>;

export interface MadeLoginParts {
  readonly configDir: string;
  readonly run: RunClaude;
  readonly readStore: () => Promise<ClaudeStoreRead>;
}

export function noteMadeLogin(path: string, read: ClaudeStoreRead): void {
  const { login } = claudeCredentialStamp(read);
  rmSync(path, { force: true });
  madeLoginFile(path).write(login === undefined ? {} : { login });
}

/** Signs the login out that the record at this path speaks of, if it is still the one that is there. */
export function signOutMadeLogin(path: string, parts: MadeLoginParts): Promise<MachineLoginOutcome> {
  const { configDir, run, readStore } = parts;
  return runExclusiveStoreTask(configDir, async (store) => {
    const there = await readStore();
    if (there.state === 'absent') return 'signed-out';
    const made = madeLoginFile(path).read();
    if (made === undefined) return 'kept';
    const { login } = claudeCredentialStamp(there);
    if (login === undefined || made.login === undefined) return 'not-signed-out';
    if (login !== made.login) return 'kept';
    await store.withoutClients();
    await run(['auth', 'logout'], configDir).catch(() => {
      // What is there afterwards tells.
    });
    return (await readStore()).state === 'absent' ? 'signed-out' : 'not-signed-out';
  });
}

function madeLoginFile(path: string): RecordFile<MadeLogin | undefined> {
  return new RecordFile(path, madeLoginSchema.optional(), undefined);
}
