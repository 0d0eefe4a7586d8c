import { delimiter } from 'node:path';
import { compareSemver } from '../../../shared/common/semver.ts';
import { programIn } from '../../processes/findProgram.ts';
import { type ChildEnvironment, hostEnv } from '../../processes/hostEnv.ts';
import { runProgram } from '../../processes/runProgram.ts';

/** The oldest Codex that can use a saved reset. */
export const CODEX_SAVED_RESET_FLOOR = '0.143.0';

const VERSION_LIMIT_MS = 30_000;

export type CodexCliCheck =
  | { readonly state: 'ready'; readonly executable: string; readonly version: string }
  | { readonly state: 'missing' }
  | { readonly state: 'old'; readonly executable: string; readonly version: string };

/** Whether the person's Codex is there and new enough. One that can't tell its version is as good as missing. */
export async function checkCodexCli(env: ChildEnvironment = hostEnv()): Promise<CodexCliCheck> {
  const executable = programIn((env.PATH ?? '').split(delimiter), 'codex');
  if (executable === undefined) return { state: 'missing' };
  const version = await versionOf(executable, env);
  const order = compareSemver(version, CODEX_SAVED_RESET_FLOOR);
  if (order === null) return { state: 'missing' };
  return { state: order < 0 ? 'old' : 'ready', executable, version };
}

async function versionOf(executable: string, env: ChildEnvironment): Promise<string> {
  try {
    const run = { program: executable, args: ['--version'], env, limitMs: VERSION_LIMIT_MS };
    const { stdout } = await runProgram(run);
    return /\d+\.\d+\.\d+\S*/.exec(stdout)?.[0] ?? '';
  } catch {
    return '';
  }
}
