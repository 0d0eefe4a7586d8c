import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { makeOwnerOnlyFolder, writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';

/** Keeps the sign-in in the account's own folder also where Codex would else put it into the computer's keychain. */
const CONFIG = 'cli_auth_credentials_store = "file"\n';

const signInSchema = z.object({ tokens: z.object({ account_id: z.string().min(1) }).nullish() });

/** Whom Codex is signed in as. */
export interface CodexSignIn {
  /** Absent for a sign-in that is no ChatGPT account's, such as a key. */
  readonly owner?: string;
}

/** The sign-in that a Codex home holds; nothing when there is none. Codex itself can't tell while it is offline. */
export function codexSignInOf(home: string): CodexSignIn | undefined {
  let saved: string;
  try {
    saved = readFileSync(join(home, 'auth.json'), 'utf8');
  } catch {
    return undefined;
  }
  try {
    const { tokens } = signInSchema.parse(JSON.parse(saved));
    return tokens ? { owner: tokens.account_id } : {};
  } catch {
    return {};
  }
}

export function forgetCodexSignIn(home: string): void {
  rmSync(join(home, 'auth.json'), { force: true });
}

export function makeCodexHome(home: string): void {
  makeOwnerOnlyFolder(home);
  const config = join(home, 'config.toml');
  if (!existsSync(config)) writeOwnerOnlyFile(config, CONFIG);
}
