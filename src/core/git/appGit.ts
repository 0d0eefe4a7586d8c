import { APP_COMMIT_NAME, withCommitName } from './commitName.ts';
import { type GitOptions, git } from './gitProcess.ts';

/** Before a git command: the commits it makes are the app's own. */
export const APP_GIT_IDENTITY = [
  '-c',
  `user.name=${APP_COMMIT_NAME.name}`,
  '-c',
  `user.email=${APP_COMMIT_NAME.email}`,
] as const;

/** Before a git command that asks another computer: a connection that brings nothing for a minute is given up. */
export const STALLS = ['-c', 'http.lowSpeedLimit=1', '-c', 'http.lowSpeedTime=60'] as const;

/** Before a git command: neither the person's hooks nor their signing key are asked. */
export const WITHOUT_HOOKS = [
  '-c',
  'core.hooksPath=/dev/null',
  '-c',
  'core.fsmonitor=false',
  '-c',
  'commit.gpgSign=false',
] as const;

/** Runs git as the app itself: in its name, without the person's hooks and signing. */
export function gitAsApp(dir: string, args: readonly string[], options: GitOptions = {}): Promise<string> {
  // A name in the environment would beat that of the command.
  const env = withCommitName(options.env ?? {}, APP_COMMIT_NAME);
  return git(dir, [...WITHOUT_HOOKS, ...APP_GIT_IDENTITY, ...args], { ...options, env });
}
