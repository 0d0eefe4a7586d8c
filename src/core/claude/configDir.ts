import { homedir } from 'node:os';
import { join } from 'node:path';

type Environment = Readonly<Record<string, string | undefined>>;

/** The folder of the computer's one Claude login, with the client's settings and conversations. */
export function defaultClaudeConfigDir(env: Environment): string {
  return join(homeOf(env), '.claude');
}

export function homeOf(env: Environment): string {
  return env.HOME || env.USERPROFILE || homedir();
}
