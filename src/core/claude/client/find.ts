import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { settingFrom } from '../../../shared/common/environment.ts';
import { isProgram, programIn } from '../../processes/findProgram.ts';
import { type ChildEnvironment, hostEnv } from '../../processes/hostEnv.ts';
import { configuredSettingsPath, readLoginShellPath } from '../../processes/loginPath.ts';

/** Where the client's installers put it in a person's home folder. */
const INSTALLED_IN = [
  '.local/bin',
  '.claude/local',
  '.claude/bin',
  '.npm-global/bin',
  '.volta/bin',
  '.bun/bin',
];

/** The search path of the person's login shell, which is asked at most once in a process. */
let askedShell: Promise<readonly string[]> | undefined;
let shellFolders: readonly string[] = [];

/**
 * The path of the person's Claude Code client, or nothing. `AMBROVEX_CLAUDE_CLI` names it alone; else it is the
 * first one on the search path, then in the home folders. A settings file's search path leaves no other place.
 */
export function resolveClaudeExecutable(
  env: ChildEnvironment = hostEnv(),
  homes: readonly string[] = [env.HOME ?? homedir()],
): string | undefined {
  const named = settingFrom(env, 'CLAUDE_CLI');
  if (named !== undefined) return isProgram(named) ? named : undefined;
  const onPath = clientIn((env.PATH ?? '').split(delimiter));
  if (onPath !== undefined || configuredSettingsPath() !== undefined) return onPath;
  return clientIn([
    ...homes.flatMap((home) => INSTALLED_IN.map((folder) => join(home, folder))),
    ...shellFolders,
  ]);
}

/** The same search, with the search path of the person's login shell as its last place. */
export async function primeClaudeExecutable(
  env: ChildEnvironment = hostEnv(),
  options: { readonly homes?: readonly string[] } = {},
): Promise<string | undefined> {
  const found = resolveClaudeExecutable(env, options.homes);
  if (found !== undefined || settingFrom(env, 'CLAUDE_CLI') !== undefined) return found;
  askedShell ??= readLoginShellPath(env, 'login').then((answer) =>
    typeof answer === 'string' ? [] : answer,
  );
  shellFolders = await askedShell;
  return clientIn(shellFolders);
}

function clientIn(folders: readonly string[]): string | undefined {
  return programIn(folders, 'claude');
}
