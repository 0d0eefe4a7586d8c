import { open, realpath, stat } from 'node:fs/promises';
import { basename, delimiter, isAbsolute, resolve } from 'node:path';
import { isProgram, programIn } from '../processes/findProgram.ts';
import { type CheckedFile, canChange, checkFile } from './checkedFile.ts';

/** The longest first line that a kernel reads for a script's interpreter. */
const FIRST_LINE_BYTES = 256;

/** These run a script that they are given, which is checked like a program. */
const INTERPRETERS = named([
  ...[
    'node',
    'nodejs',
    'deno',
    'bun',
    'tsx',
    'ts-node',
    'python[\\d.]*',
    'pypy[\\d.]*',
    'ruby[\\d.]*',
    'perl[\\d.]*',
    'php[\\d.]*',
  ],
  ...[
    'lua[\\d.]*',
    'luajit',
    'bash',
    'sh',
    'dash',
    'zsh',
    'fish',
    'ksh',
    'tclsh[\\d.]*',
    'expect',
    'Rscript',
    'julia',
  ],
  ...['pwsh', 'powershell'],
]);
/** These take their commands from files of the folder, or run another program, which nobody could check. */
const RUNNERS = named([
  ...[
    'npm',
    'npx',
    'pnpm',
    'pnpx',
    'yarn',
    'corepack',
    'make',
    'gmake',
    'cmake',
    'ninja',
    'just',
    'task',
    'rake',
  ],
  ...[
    'gradlew?',
    'mvnw?',
    'ant',
    'java',
    'cargo',
    'go',
    'dotnet',
    'docker',
    'docker-compose',
    'podman',
    'tox',
  ],
  ...[
    'nox',
    'poetry',
    'uv',
    'uvx',
    'pipenv',
    'composer',
    'bundle',
    'mix',
    'bazel',
    'terraform',
    'tofu',
    'pulumi',
  ],
  ...['ansible.*', 'fastlane', 'serverless', 'wrangler', 'git', 'git-.*', 'hg', 'gh', 'glab', '.*awk', 'sed'],
  ...[
    'find',
    'ssh',
    'busybox',
    'env',
    'xargs',
    'parallel',
    'watch',
    'time',
    'timeout',
    'nice',
    'nohup',
    'setsid',
  ],
  ...['stdbuf', 'flock', 'script', 'strace', 'unshare', 'chroot', 'sudo', 'doas', 'su', 'runuser', 'ld-.*'],
]);

function named(names: readonly string[]): RegExp {
  return new RegExp(`^(?:${names.join('|')})$`);
}

/** What was checked of a run, as its card shows it. */
export interface ProgramFacts {
  readonly executable: { readonly path: string; readonly copied: boolean };
  readonly interpreter?: { readonly path: string; readonly copied: boolean };
  /** The script that an interpreter is given. */
  readonly script?: { readonly path: string; readonly copied: boolean };
}

export interface CheckedProgram {
  readonly facts: ProgramFacts;
  /** What all of its files hold. */
  readonly contents: readonly string[];
  /** Whether the same words would run the same again, as far as anybody can tell. */
  readonly repeats: boolean;
  /** What to start, with the name under which it was called. */
  command(): Promise<{ readonly file: string; readonly argv0: string; readonly args: readonly string[] }>;
  dispose(): Promise<void>;
}

export interface ProgramSearch {
  readonly searchPath: string;
  /** Where copies are kept. */
  readonly copies: string;
  /** Begins the name of each copy. */
  readonly name: string;
}

/** Finds a program and everything that decides what it does, and holds all of it as it is now. */
export async function checkProgram(
  [called = '', ...args]: readonly string[],
  cwd: string,
  search: ProgramSearch,
): Promise<CheckedProgram | undefined> {
  const found = findCommand(called, cwd, search.searchPath);
  if (found === undefined) return;
  const checked: CheckedFile[] = [];
  const check = async (path: string, part: string) => {
    const file = await checkFile(await realpath(path), search.copies, `${search.name}-${part}`);
    checked.push(file);
    return file;
  };
  const dispose = async () => {
    await Promise.all(checked.map((file) => file.dispose()));
  };
  try {
    const executable = await check(found, 'program');
    const name = basename(executable.path).replace(/\.exe$/i, '');
    const names = [basename(found), name];
    const line = await interpreterLine(executable.path, cwd, search.searchPath);
    if (line) {
      const interpreter = await check(line.path, 'interpreter');
      // Behind it stands one more, which nobody looked at.
      const isScript = (await interpreterLine(interpreter.path, cwd, search.searchPath)) !== undefined;
      return {
        facts: { executable: factOf(executable), interpreter: factOf(interpreter) },
        contents: [executable.sha256, interpreter.sha256],
        repeats:
          !isScript && !names.some((one) => RUNNERS.test(one)) && (await isNamedTruly(interpreter, search)),
        command: async () => {
          const script = await executable.current();
          // A copy has another name, by which the script may go.
          return {
            file: await interpreter.current(),
            argv0: line.called,
            args: [...line.args, script, ...args],
          };
        },
        dispose,
      };
    }
    const isInterpreter = names.some((one) => INTERPRETERS.test(one));
    const at = isInterpreter ? args.findIndex((arg) => !arg.startsWith('-')) : -1;
    // An option may take the word behind it for its own, and a module is found wherever the interpreter looks.
    const given = at === 0 ? args[0] : undefined;
    const scriptPath = given === undefined ? undefined : resolve(cwd, given);
    const script =
      scriptPath !== undefined && (await isFile(scriptPath)) ? await check(scriptPath, 'script') : undefined;
    return {
      facts: { executable: factOf(executable), ...(script && { script: factOf(script) }) },
      contents: [executable.sha256, ...(script ? [script.sha256] : [])],
      repeats:
        !names.some((one) => RUNNERS.test(one)) &&
        (isInterpreter ? script !== undefined : !(await namesOwnFile(args, cwd))) &&
        (await isNamedTruly(executable, search)),
      command: async () => ({
        file: await executable.current(),
        argv0: called,
        args: script ? [await script.current(), ...args.slice(1)] : args,
      }),
      dispose,
    };
  } catch (error) {
    await dispose();
    throw error;
  }
}

/**
 * Whether a program's name says what it is. Whoever can write a file can call a copy of `make` as they like; what the person's
 * own search path finds under a name is theirs.
 */
async function isNamedTruly({ path, copied }: CheckedFile, { searchPath }: ProgramSearch): Promise<boolean> {
  if (!copied) return true;
  const known = programIn(searchPath.split(delimiter).filter(isAbsolute), basename(path));
  return known !== undefined && (await realpath(known)) === path;
}

/** Whether a program is given a file that this account can change: nobody knows how much of what it does stands there. */
async function namesOwnFile(args: readonly string[], cwd: string): Promise<boolean> {
  // Such as "file", "-ffile", "--from=file", "@file" and "body=@file".
  const names = args.flatMap((arg) => [
    arg,
    ...[/^-./, /^[^=]*=/, /^[^@]*@/].map((start) => arg.replace(start, '')),
  ]);
  for (const path of new Set(names.map((name) => resolve(cwd, name)))) {
    if ((await isFile(path)) && (await canChange(await realpath(path)))) return true;
  }
  return false;
}

/** The file that a command names, as a shell would find it. */
export function findCommand(called: string, cwd: string, searchPath: string): string | undefined {
  if (called === '') return;
  if (!/[\\/]/.test(called)) return programIn(searchPath.split(delimiter).filter(isAbsolute), called);
  const path = resolve(cwd, called);
  return isProgram(path) ? path : undefined;
}

interface InterpreterLine {
  readonly path: string;
  readonly called: string;
  readonly args: readonly string[];
}

/** What a script names to run it. Behind `env`, that is the program that `env` would find. */
async function interpreterLine(
  path: string,
  cwd: string,
  searchPath: string,
): Promise<InterpreterLine | undefined> {
  const first = await firstLine(path);
  const [, called = '', rest = ''] = /^#!\s*(\S+)[ \t]*(.*?)\s*$/.exec(first) ?? [];
  if (called === '') return;
  if (basename(called) !== 'env') return { path: called, called, args: rest === '' ? [] : [rest] };
  const [name = '', ...args] = rest.replace(/^-S\s*/, '').split(/\s+/);
  const found = findCommand(name, cwd, searchPath);
  if (found === undefined || name.includes('=')) throw new Error('Its interpreter was not found.');
  return { path: found, called: name, args };
}

async function firstLine(path: string): Promise<string> {
  const file = await open(path);
  try {
    const start = Buffer.alloc(FIRST_LINE_BYTES);
    const { bytesRead } = await file.read(start, 0, FIRST_LINE_BYTES);
    return start.subarray(0, bytesRead).toString('latin1').split('\n', 1)[0] ?? '';
  } finally {
    await file.close();
  }
}

async function isFile(path: string): Promise<boolean> {
  return (await stat(path).catch(() => undefined))?.isFile() ?? false;
}

function factOf({ path, copied }: CheckedFile): { readonly path: string; readonly copied: boolean } {
  return { path, copied };
}
