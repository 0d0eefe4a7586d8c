import { type ChildProcess, fork } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { keptCode } from '../../core/common/keptCode.ts';
import { readLines } from '../../core/common/lineReader.ts';
import type { HostChildProcess, HostChildSpawner } from '../../core/host.ts';
import type { ChildEnvironment } from '../../core/processes/hostEnv.ts';

export interface NodeChildOptions {
  /** All that the child finds around it. */
  readonly env: ChildEnvironment;
  /** What the child may reach; without it, whatever this program may. */
  readonly may?: ChildPermissions;
  /** The child is in a process group of its own, and so outlives a signal to this program's. */
  readonly ownGroup?: boolean;
}

/** The files and folders that a child may use. It starts no programs and reaches no network. */
export interface ChildPermissions {
  readonly read: readonly string[];
  readonly write: readonly string[];
  readonly threads: boolean;
}

/**
 * Starts a module of this program as a process of its own, on the same Node.js. The child ends by itself when this
 * program is gone, unless it keeps something open.
 */
export function nodeChild(module: URL, options: NodeChildOptions): HostChildSpawner {
  return { spawn: () => startChild(fileURLToPath(module), options) };
}

function startChild(module: string, { env, may, ownGroup = false }: NodeChildOptions): HostChildProcess {
  const child = fork(module, {
    // What may not read every file can't use what was kept.
    env: may ? env : { ...env, ...keptCode() },
    execArgv: may === undefined ? [] : permissionFlags(may),
    serialization: 'advanced',
    detached: ownGroup,
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  });
  return {
    ...watchedChild(child),
    postMessage(message) {
      if (message === undefined || message === null)
        throw new TypeError('A message to a child holds something');
      // What is sent to a child that has just ended is lost, and its exit tells so.
      if (child.connected) child.send(message, () => {});
    },
    onMessage: (listener) => void child.on('message', listener),
  };
}

/** The end of a child, what it prints, and how it is killed. */
export function watchedChild(
  child: ChildProcess,
): Required<Pick<HostChildProcess, 'pid' | 'onExit' | 'onOutput' | 'kill'>> {
  const ended = new Promise<number | undefined>((resolve) => {
    child.on('exit', (code) => resolve(code ?? undefined));
    // A child that never started has no exit; one that did reports a failed message here, and its exit tells more.
    child.on('error', () => child.pid === undefined && resolve(undefined));
  });
  child.stdout?.resume();
  child.stderr?.resume();
  return {
    pid: child.pid,
    onExit: (listener) => void ended.then(listener),
    onOutput(listener) {
      if (child.stdout) readLines(child.stdout, (line) => listener(line, 'stdout'));
      if (child.stderr) readLines(child.stderr, (line) => listener(line, 'stderr'));
    },
    kill: () => void child.kill('SIGKILL'),
  };
}

export function permissionFlags({ read, write, threads }: ChildPermissions): string[] {
  return [
    '--permission',
    // The engine's own flags can have it write to any file, past all permissions.
    '--freeze-flags-after-init',
    ...read.map((path) => `--allow-fs-read=${path}`),
    ...write.map((path) => `--allow-fs-write=${path}`),
    // Node.js warns of every thread, though each is bound to what its process may.
    ...(threads ? ['--allow-worker', '--disable-warning=PERM0006'] : []),
  ];
}
