import { execFile } from 'node:child_process';
import { stat } from 'node:fs/promises';
import { directEnvironment } from './environment.ts';
import { primeClaudeExecutable } from './find.ts';
import { CLAUDE_CLIENT_MISSING_TEXT } from './words.ts';

/** How long a short command of the client may take. */
export const CLAUDE_RUN_LIMIT_MS = 30_000;

export interface ClaudeRun {
  readonly code: number;
  readonly stdout: string;
  readonly stderr: string;
}

/** Runs the client with arguments against a configuration folder; throws when it can't start or never answers. */
export type RunClaude = (args: readonly string[], configDir: string) => Promise<ClaudeRun>;

export const runClaude: RunClaude = async (args, configDir) => {
  const env = directEnvironment(configDir);
  const executable = await primeClaudeExecutable(env);
  if (executable === undefined) throw new Error(CLAUDE_CLIENT_MISSING_TEXT());
  return runProgram(executable, args, env);
};

/** The client's version, or nothing when it tells none. A program that lies there unchanged is asked once. */
export async function readClaudeClientVersion(executable: string): Promise<string | undefined> {
  const { ino, size, mtimeMs } = await stat(executable);
  const build = `${executable}:${ino}:${size}:${mtimeMs}`;
  const version = versions.get(build) ?? (await askVersion(executable));
  if (version !== undefined) versions.set(build, version);
  return version;
}

/** The version of the client that the search finds. */
export async function claudeClientVersion(): Promise<string | undefined> {
  const executable = await primeClaudeExecutable();
  return executable === undefined ? undefined : readClaudeClientVersion(executable);
}

const versions = new Map<string, string>();

/** It prints its version and its name, such as "2.1.311 (Claude Code)". */
async function askVersion(executable: string): Promise<string | undefined> {
  try {
    const { code, stdout } = await runProgram(executable, ['--version'], directEnvironment());
    const [version] = stdout.trim().split(/\s+/, 1);
    return code === 0 && version ? version : undefined;
  } catch {
    return undefined;
  }
}

function runProgram(
  program: string,
  args: readonly string[],
  env: Readonly<Record<string, string>>,
): Promise<ClaudeRun> {
  return new Promise((resolve, reject) => {
    // One that hangs may well ignore a polite end, and whoever waits for the login waits for it.
    const options = { env, timeout: CLAUDE_RUN_LIMIT_MS, killSignal: 'SIGKILL', windowsHide: true } as const;
    execFile(program, args, options, (error, stdout, stderr) => {
      if (error && typeof error.code !== 'number') reject(error);
      else resolve({ code: typeof error?.code === 'number' ? error.code : 0, stdout, stderr });
    }).stdin?.end();
  });
}
