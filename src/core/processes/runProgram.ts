import type { ChildEnvironment } from './hostEnv.ts';
import { programStarter } from './programStarter.ts';

export interface ProgramRun {
  readonly program: string;
  readonly args: readonly string[];
  /** All that the program finds around it; `hostEnv` is what the person's own commands have. */
  readonly env: ChildEnvironment;
  readonly cwd?: string;
  /** What the program reads; by default nothing. */
  readonly input?: string | Uint8Array;
  /** How long it may take; without a limit, as long as it does. */
  readonly limitMs?: number;
  /** The most bytes of output that are taken from it. */
  readonly outputLimit?: number;
  readonly signal?: AbortSignal;
}

export interface ProgramAnswer {
  readonly code: number;
  readonly stdout: string;
  readonly stderr: string;
}

export const OUTPUT_LIMIT = 64 * 1024 * 1024;

export type ProgramLimit = 'time' | 'output';

/** A program that was ended because it went past one of its limits. */
export class ProgramLimitError extends Error {
  override readonly name = 'ProgramLimitError';
  readonly limit: ProgramLimit;

  constructor(program: string, limit: ProgramLimit) {
    super(`${program} ${limit === 'time' ? 'took too long' : 'printed too much'} and was ended`);
    this.limit = limit;
  }
}

/** A program that ended with a failure of its own. */
export class FailedProgramError extends Error {
  override readonly name = 'FailedProgramError';
  readonly answer: ProgramAnswer;

  /** The first line, and only that, names the command; what follows are the program's own words. */
  constructor(command: readonly string[], answer: ProgramAnswer, words: string = answer.stderr) {
    const [line, ...more] = command.join(' ').split('\n');
    super(`Command failed: ${line}${more.length > 0 ? ' …' : ''}\n${words.trimEnd()}`.trimEnd());
    this.answer = answer;
  }
}

/** An end that was asked for, in the form in which Node.js tells one. */
class AbortError extends Error {
  override readonly name = 'AbortError';
  readonly code = 'ABORT_ERR';

  constructor(signal: AbortSignal | undefined) {
    super('The operation was aborted', { cause: signal?.reason });
  }
}

/**
 * Runs a program to its end and answers what it said, whatever its exit code. Throws when it can't start, goes past a
 * limit or is ended from outside; by then it is gone, with all that it had started.
 */
export async function runProgram({ signal, ...run }: ProgramRun): Promise<ProgramAnswer> {
  if (signal?.aborted) throw new AbortError(signal);
  const end = await programStarter.run({ outputLimit: OUTPUT_LIMIT, ...run }, signal);
  if (typeof end === 'object' && 'failure' in end) {
    throw Object.assign(new Error(end.failure), { code: end.errorCode });
  }
  if (end === 'called-off') throw new AbortError(signal);
  if (typeof end === 'string') throw new ProgramLimitError(run.program, end);
  return end;
}

/** What a program printed; throws `FailedProgramError` when it says by its exit that it failed. */
export async function outputOf(run: ProgramRun): Promise<string> {
  const answer = await runProgram(run);
  if (answer.code !== 0) throw new FailedProgramError([run.program, ...run.args], answer);
  return answer.stdout;
}
