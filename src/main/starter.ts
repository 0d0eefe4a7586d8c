import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { FOLLOWS_RUN, UPDATE_REQUEST } from '../core/update/source/updateRequest.ts';
import { settingFrom } from '../shared/common/environment.ts';
import type { StarterSession } from '../shared/records/starterSession.ts';
import type { Program } from './program.ts';
import { relaunchArgs } from './relaunch.ts';

type Environment = Readonly<Record<string, string | undefined>>;

/** What the starter that began this run tells of it; nothing where none did. */
export function starterSession(env: Environment = process.env): StarterSession | undefined {
  const folder = settingFrom(env, 'DEV_STARTER');
  if (!folder) return undefined;
  try {
    const session: StarterSession = JSON.parse(readFileSync(join(folder, 'session.json'), 'utf8'));
    return { ...session, folder };
  } catch {
    return undefined;
  }
}

/** From here on the starter no longer leads back to the version before, which may not be able to read the saved data. */
export function savedDataOpen({ folder }: StarterSession): void {
  rmSync(join(folder, 'trial.json'), { force: true });
  rm(join(folder, 'packages'), { recursive: true, force: true }).catch((error: unknown) => {
    console.error('[update] the packages of the version before stay for now:', error);
  });
}

/** An update of the run whose steerwright this window shows need not wait for the window. */
export function followsRun({ folder }: StarterSession): void {
  writeFileSync(join(folder, FOLLOWS_RUN), '');
}

/** What starts this copy again. Without the starter that began it, the next run would hear of updates and get none. */
export function argsThroughStarter({ args, starter }: Pick<Program, 'args' | 'starter'>): readonly string[] {
  return starter ? [entryOf(starter), ...args.slice(1)] : args;
}

/**
 * Called once the app has let go of everything: where an update was asked for, the starter begins in this process's place,
 * and this doesn't come back.
 */
export function handToStarter(args: readonly string[]): void {
  const session = starterSession();
  if (!session || !existsSync(join(session.folder, UPDATE_REQUEST)) || !process.execve) return;
  const words = [process.execPath, entryOf(session), ...relaunchArgs(args, {})];
  process.execve(process.execPath, words, process.env);
}

function entryOf({ root }: StarterSession): string {
  return join(root, 'scripts/ambrovex.mjs');
}
