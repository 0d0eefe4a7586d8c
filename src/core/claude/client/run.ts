import { stat } from 'node:fs/promises';
import { type ProgramAnswer, runProgram } from '../../processes/runProgram.ts';
import { directEnvironment } from './environment.ts';
import { primeClaudeExecutable } from './find.ts';
import { CLAUDE_CLIENT_MISSING_TEXT } from './words.ts';

/** How long a short command of the client may take. */
export const CLAUDE_RUN_LIMIT_MS = 30_000;
/** Each start of a client waits for its version. */
const VERSION_LIMIT_MS = 5_000;

export type ClaudeRun = ProgramAnswer;

/** Runs the client with arguments against a configuration folder; throws when it can't start or never answers. */
export type RunClaude = (args: readonly string[], configDir: string) => Promise<ClaudeRun>;

export const runClaude: RunClaude = async (args, configDir) => {
  const env = directEnvironment(configDir);
  const executable = await primeClaudeExecutable(env);
  if (executable === undefined) throw new Error(CLAUDE_CLIENT_MISSING_TEXT());
  return runProgram({ program: executable, args, env, limitMs: CLAUDE_RUN_LIMIT_MS });
};

/** The client's version, or nothing when it tells none. A program that lies there unchanged is asked once. */
export async function readClaudeClientVersion(executable: string): Promise<string | undefined> {
  const { ino, size, mtimeMs } = await stat(executable);
  const build = `${executable}:${ino}:${size}:${mtimeMs}`;
  const version = versions.get(build) ?? askVersion(executable);
  versions.set(build, version);
  return version;
}

/** Also of those that told none: every start would wait for them again. */
const versions = new Map<string, Promise<string | undefined>>();

/** It prints its version and its name, such as "2.1.311 (Claude Code)". */
async function askVersion(executable: string): Promise<string | undefined> {
  try {
    const { code, stdout } = await runProgram({
      program: executable,
      args: ['--version'],
      env: directEnvironment(),
      limitMs: VERSION_LIMIT_MS,
    });
    const [version] = stdout.trim().split(/\s+/, 1);
    return code === 0 && version ? version : undefined;
  } catch {
    return undefined;
  }
}
