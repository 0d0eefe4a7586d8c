import { mkdirSync, statSync } from 'node:fs';
import { errorWords } from '../../shared/common/errorWords.ts';
import type { AgentPrograms } from '../processes/agentPrograms.ts';
import { type ChildEnvironment, hostEnv } from '../processes/hostEnv.ts';
import { ProgramLimitError, runProgram } from '../processes/runProgram.ts';

/** Long enough to stop a virtual machine in good order. */
export const COMMAND_LIMIT_MS = 60_000;
const OUTPUT_LIMIT = 4 * 1024 * 1024;

export type CommandOutcome =
  | { readonly outcome: 'ran' }
  | { readonly outcome: 'failed'; readonly exitCode: number }
  | { readonly outcome: 'timed-out' };

export interface TaskCommand {
  readonly command: string;
  readonly cwd: string;
}

/** Runs a shell command that a task's crewmate left for later. What it starts ends with it. */
export async function runTaskCommand(
  programs: Pick<AgentPrograms, 'begin'>,
  taskId: string,
  { command, cwd }: TaskCommand,
  limitMs = COMMAND_LIMIT_MS,
): Promise<CommandOutcome> {
  const { env } = await programs.begin(taskId);
  const shell =
    process.platform === 'win32' ? (['cmd', '/d', '/s', '/c'] as const) : (['bash', '-c'] as const);
  const [program, ...args] = shell;
  try {
    const { code } = await runProgram({
      ...{ program, args: [...args, command], cwd, limitMs, outputLimit: OUTPUT_LIMIT },
      env: { ...withoutCodeHosts(hostEnv()), ...env },
    });
    return code === 0 ? { outcome: 'ran' } : { outcome: 'failed', exitCode: code };
  } catch (error) {
    if (error instanceof ProgramLimitError && error.limit === 'time') return { outcome: 'timed-out' };
    console.error(`[running] a command that ${taskId} left could not be run:`, errorWords(error));
    return { outcome: 'failed', exitCode: CANNOT_RUN };
  }
}

/**
 * The task's own way to its code host, which looks at every push, is closed by now. Git gets no other: what the crewmate
 * wrote down would go out there unseen.
 */
function withoutCodeHosts(env: ChildEnvironment): ChildEnvironment {
  const own = Object.entries(env).filter(([name]) => !/^(?:GIT|AMBROVEX)_/.test(name));
  return { ...Object.fromEntries(own), GIT_ALLOW_PROTOCOL: 'file' };
}

/** As shells answer for what they can't run. */
export const CANNOT_RUN = 126;

/** The folder itself, made again where it has gone, so that no command runs in another's place. */
export function folderMade(folder: string): string {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}

export function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}
