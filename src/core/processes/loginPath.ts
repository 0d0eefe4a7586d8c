import { spawn } from 'node:child_process';
import { isAbsolute } from 'node:path';
import { endProcessTree } from '../common/processTree.ts';

/** How long a start-up file may take. One that waits for input never ends by itself. */
export const SHELL_LOOKUP_TIMEOUT_MS = 10_000;

const MARK = '__AMBROVEX_LOGIN_PATH__';
const PRINT_PATH = `printf '%s%s%s' ${MARK} "$PATH" ${MARK}`;
const SHELL_FLAGS = { interactive: '-ilc', login: '-lc' } as const;

export type ShellMode = keyof typeof SHELL_FLAGS;
type Environment = Readonly<Record<string, string | undefined>>;

/** No answer in time, a failed shell, or an end without a marked path. */
export type LoginPathMiss = 'timeout' | 'exit' | 'unparsable';

/** What the person's shell said of its search path; the process's own path serves where it said nothing. */
export interface LoginPathCapture {
  readonly source: 'interactive' | 'login' | 'process';
  readonly entries: readonly string[];
  readonly interactiveMiss?: LoginPathMiss;
  readonly loginMiss?: LoginPathMiss;
}

let settingsPath: readonly string[] | undefined;
let asked: Promise<LoginPathCapture> | undefined;
let settled: LoginPathCapture | undefined;

/** Makes these folders the whole search path of every child; no shell is asked from then on. */
export function configureSettingsPath(folders: readonly string[]): void {
  settingsPath = [...folders];
}

export function configuredSettingsPath(): readonly string[] | undefined {
  return settingsPath;
}

/**
 * Asks the person's shell for its search path, once in the life of the process. Never fails: what went wrong
 * is part of the record.
 */
export function captureLoginPath(): Promise<LoginPathCapture> {
  asked ??= askLoginPath(process.env).then((capture) => {
    settled = capture;
    return capture;
  });
  return asked;
}

/** The record of `captureLoginPath` once there is one. */
export function loginPathCapture(): LoginPathCapture | undefined {
  return settled;
}

/**
 * Asks an interactive and a plain login shell side by side. Version managers often add their folder only in the
 * interactive start-up file, and that file is also the one that hangs or starts something else.
 */
export async function askLoginPath(
  environment: Environment,
  limitMs = SHELL_LOOKUP_TIMEOUT_MS,
): Promise<LoginPathCapture> {
  if (settingsPath !== undefined) return { source: 'process', entries: [] };
  const login = readLoginShellPath(environment, 'login', limitMs);
  const interactive = await readLoginShellPath(environment, 'interactive', limitMs);
  if (typeof interactive !== 'string') return { source: 'interactive', entries: interactive };
  const plain = await login;
  return typeof plain === 'string'
    ? { source: 'process', entries: [], interactiveMiss: interactive, loginMiss: plain }
    : { source: 'login', entries: plain, interactiveMiss: interactive };
}

/**
 * One ask of the shell that the environment names. The shell gets a session of its own: an interactive one
 * would otherwise take the terminal that this process was started from.
 */
export function readLoginShellPath(
  environment: Environment,
  mode: ShellMode,
  limitMs = SHELL_LOOKUP_TIMEOUT_MS,
): Promise<readonly string[] | LoginPathMiss> {
  const program = environment.SHELL;
  if (settingsPath !== undefined || !program) return Promise.resolve('exit');
  return new Promise((resolve) => {
    const shell = spawn(program, [SHELL_FLAGS[mode], PRINT_PATH], {
      env: environment,
      stdio: ['ignore', 'pipe', 'ignore'],
      detached: true,
    });
    let printed = '';
    let ended = false;
    const end = () => endProcessTree(shell, 'SIGKILL');
    // The shell would outlive this process, and one that hangs would never end.
    process.once('exit', end);
    const answer = (result: readonly string[] | LoginPathMiss) => {
      process.off('exit', end);
      clearTimeout(limit);
      shell.stdout.destroy();
      resolve(result);
    };
    /** A program that a start-up file left running can keep the output open: it is not waited for. */
    const answerWhenWhole = () => {
      const entries = ended ? parseMarkedPath(printed) : undefined;
      if (entries !== undefined) answer(entries);
    };
    const limit = setTimeout(() => {
      end();
      answer(ended ? 'unparsable' : 'timeout');
    }, limitMs);
    shell.stdout.setEncoding('utf8').on('data', (text: string) => {
      printed += text;
      answerWhenWhole();
    });
    shell.on('error', () => answer('exit'));
    shell.on('exit', (code) => {
      ended = true;
      if (code === 0) answerWhenWhole();
      else answer('exit');
    });
    shell.on('close', () => answer('unparsable'));
  });
}

/** The absolute folders between the first two marks; nothing when there are none. */
export function parseMarkedPath(output: string): readonly string[] | undefined {
  const [, path, ...after] = output.split(MARK);
  if (path === undefined || after.length === 0) return undefined;
  const entries = path.split(':').filter((entry) => isAbsolute(entry));
  return entries.length === 0 ? undefined : entries;
}
