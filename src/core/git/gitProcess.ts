import { errorCode } from '../common/errorCode.ts';
import { atUtilityQos } from '../common/utilityPriority.ts';
import { type ChildEnvironment, hostEnv } from '../processes/hostEnv.ts';
import { FailedProgramError, type ProgramAnswer, runProgram } from '../processes/runProgram.ts';
import type { BundledGit } from './bundledGit.ts';

export interface GitOptions {
  /** Variables of this run alone. */
  readonly env?: ChildEnvironment;
  readonly signal?: AbortSignal;
  readonly input?: string | Uint8Array;
  /** How long the run may take; what reaches another computer has a limit. */
  readonly limitMs?: number;
}

/** What git was told of the repository that this program was started from: each of these beats the folder of a run. */
const OF_ANOTHER_REPOSITORY = [
  'GIT_DIR',
  'GIT_WORK_TREE',
  'GIT_INDEX_FILE',
  'GIT_COMMON_DIR',
  'GIT_OBJECT_DIRECTORY',
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
  'GIT_NAMESPACE',
  'GIT_PREFIX',
];

const ALWAYS: ChildEnvironment = {
  // Its words are read.
  LC_ALL: 'C',
  GIT_TERMINAL_PROMPT: '0',
  // A look at the person's checkout never stands in the way of their own commands.
  GIT_OPTIONAL_LOCKS: '0',
};

let bundled: BundledGit | undefined;

/** Every later run uses this git; without one, the search path's. */
// Waits for a build that carries git.
export function configureBundledGit(git: BundledGit | undefined): void {
  bundled = git;
}

/** Runs git in a folder and answers what it printed, trimmed; throws its own words when it fails. */
export async function git(dir: string, args: readonly string[], options?: GitOptions): Promise<string> {
  return (await gitRaw(dir, args, options)).trim();
}

/** As `git`, but the output as it was printed. */
export async function gitRaw(dir: string, args: readonly string[], options?: GitOptions): Promise<string> {
  return requireSuccess(dir, args, await gitAnswer(dir, args, options)).stdout;
}

/** The fields of a run whose output `-z` separates, each whole: a file's name can begin with a space. */
export async function gitFields(
  dir: string,
  args: readonly string[],
  options?: GitOptions,
): Promise<readonly string[]> {
  return (await gitRaw(dir, args, options)).split('\0').slice(0, -1);
}

/** Whether git says yes to a question, which it does by its exit code; throws when it can't tell. */
export async function gitSays(dir: string, args: readonly string[], options?: GitOptions): Promise<boolean> {
  const answer = await gitAnswer(dir, args, options);
  return answer.code !== 1 && requireSuccess(dir, args, answer).code === 0;
}

/** What git printed, trimmed, or null when it says by its exit code that there is none; throws when it can't tell. */
export async function gitFound(
  dir: string,
  args: readonly string[],
  options?: GitOptions,
): Promise<string | null> {
  const answer = await gitAnswer(dir, args, options);
  return answer.code === 1 ? null : requireSuccess(dir, args, answer).stdout.trim();
}

/** The full id of the commit that a name leads to, or null when it leads to none. */
export function commitAt(dir: string, name: string): Promise<string | null> {
  return gitFound(dir, ['rev-parse', '--verify', '--quiet', '--end-of-options', `${name}^{commit}`]);
}

/** Whether a folder is a repository itself; one that lies in a repository is none. */
export async function isGitRepo(dir: string): Promise<boolean> {
  const { code, stdout } = await gitAnswer(dir, ['rev-parse', '--show-prefix']);
  return code === 0 && stdout.trim() === '';
}

/** Git's whole answer, whatever its exit code. */
export async function gitAnswer(
  dir: string,
  args: readonly string[],
  options: GitOptions = {},
): Promise<ProgramAnswer> {
  const { env, ...run } = options;
  const launch = atUtilityQos(bundled?.program ?? 'git', ['-C', dir, ...args]);
  try {
    return await runProgram({ ...run, ...launch, env: gitEnv(env) });
  } catch (cause) {
    if (errorCode(cause) !== 'ENOENT') throw cause;
    throw new Error('Git is not installed on this computer.', { cause });
  }
}

function gitEnv(own: ChildEnvironment = {}): ChildEnvironment {
  const around = Object.entries(hostEnv({ ...ALWAYS, ...own }));
  const inherited = around.filter(([name]) => !OF_ANOTHER_REPOSITORY.includes(name));
  const { GIT_CONFIG_COUNT: _, ...laidOver } = own;
  return { ...Object.fromEntries(inherited), ...laidOver, ...bundled?.env };
}

function requireSuccess(dir: string, args: readonly string[], answer: ProgramAnswer): ProgramAnswer {
  if (answer.code === 0) return answer;
  const { code, stdout, stderr } = answer;
  const words = withoutSignIns(`${stderr}${stdout}`);
  throw new FailedProgramError(
    ['git', '-C', dir, ...args].map(withoutSignIns),
    { code, stdout: withoutSignIns(stdout), stderr: withoutSignIns(stderr) },
    words,
  );
}

/** An address can carry a name, a password or a token in front of its host. */
export function withoutSignIns(words: string): string {
  return words.replace(/(\b[a-z][a-z\d+.-]*:\/\/)[^\s/@'"]+@/gi, '$1');
}
