import type { ChildProcess } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { digestOf } from '../common/digest.ts';
import { endProcessTree } from '../common/processTree.ts';
import type { HostChildProcess, HostChildSpawner } from '../host.ts';
import { type EndedProcess, endProcesses } from './endProcesses.ts';
import type { ChildEnvironment } from './hostEnv.ts';
import { AGENT_MARK, endMarked, markOf, writeDown } from './markedPrograms.ts';
import { findProcess, type ListedProcess } from './processTable.ts';

/** A run of the app, as its keeper knows it. */
export interface KeptRun {
  /** How the marks of its programs begin. */
  readonly marks: string;
  /** Where they are written down. */
  readonly folder: string;
}

export interface AgentProgramsOptions {
  /** Where the programs that run are written down, so that the next run finds what is left of them. */
  readonly folder?: string;
  /** Starts the process that outlives the app by a moment and ends what it left. */
  readonly keeper?: HostChildSpawner | undefined;
}

/** A program that is started for an agent. */
export interface AgentProgram {
  /** What its environment has to hold. */
  readonly env: ChildEnvironment;
  /** Writes it down until it has exited. */
  started(child: ChildProcess): void;
  /** Ends it with all that runs below it; what a finished command of its left running goes on. */
  end(child: ChildProcess): Promise<void>;
  /** Ends it with all that it ever started. It may be gone already, and have left its commands behind. */
  endAll(child: ChildProcess): Promise<void>;
}

/**
 * The programs that run for agents: clients, commands, and what those leave running. That may outlive its conversation,
 * but never the app. A keeper beside the app ends it however the app ends; should the keeper have died as well, the next
 * run does, before it starts anything.
 */
export class AgentPrograms {
  readonly #options: AgentProgramsOptions;
  readonly #home: string;
  readonly #run: string;
  #keeper: HostChildProcess | undefined;
  #leftovers: Promise<void> | undefined;
  #count = 0;
  /** The app quits: nothing is to start for an agent any more. */
  isClosing = false;

  constructor(options: AgentProgramsOptions = {}) {
    this.#options = options;
    const run = randomBytes(6).toString('hex');
    this.#home = `${options.folder === undefined ? run : digestOf(options.folder).slice(0, 12)}:`;
    this.#run = `${this.#home}${run}:`;
  }

  /** Ends what earlier runs of this home left, once. */
  endLeftovers(): Promise<void> {
    const { folder } = this.#options;
    const isLeft = (mark: string) => mark.startsWith(this.#home) && !mark.startsWith(this.#run);
    this.#leftovers ??= folder === undefined ? Promise.resolve() : endMarked(isLeft, folder).then(() => {});
    return this.#leftovers;
  }

  /** Answers once a program may start for this owner: a task, or the steerwright. */
  async begin(owner: string): Promise<AgentProgram> {
    await this.endLeftovers();
    this.#keep();
    this.#count += 1;
    const mark = `${this.#run}${owner}:${this.#count}`;
    const { folder } = this.#options;
    return {
      env: { [AGENT_MARK]: mark },
      started: (child) => {
        if (folder !== undefined) writeDown(child, mark, folder);
      },
      end: (child) => endChild(child),
      endAll: (child) => endChild(child, mark),
    };
  }

  /** Ends whatever still runs for an owner whose work is over, and answers what that was. */
  endFor(owner: string): Promise<readonly EndedProcess[]> {
    return endMarked((mark) => mark.startsWith(`${this.#run}${owner}:`));
  }

  /**
   * Whose a running process is: a task's, or the steerwright's. Nobody's where the captain started it, and where a program
   * has both left its parents and cleared its environment: this tells mistakes apart, and stops nobody who hides.
   */
  ownerOf(pid: number): string | undefined {
    const mark = markOf(pid, (one) => one.startsWith(this.#home), this.#options.folder);
    return mark === undefined ? undefined : this.ownerOfMark(mark);
  }

  /** The same for a mark that a program shows; undefined for another home's. */
  ownerOfMark(mark: string): string | undefined {
    if (!mark.startsWith(this.#home)) return;
    return mark.slice(mark.indexOf(':', this.#home.length) + 1, mark.lastIndexOf(':'));
  }

  /** Whether this very program runs. */
  runs({ pid, started }: Pick<ListedProcess, 'pid' | 'started'>): boolean {
    return findProcess(pid, AGENT_MARK)?.started === started;
  }

  /** Ends a program that was left over, with all that runs below it. */
  endAgain(program: Pick<ListedProcess, 'pid' | 'started'>): Promise<readonly EndedProcess[]> {
    return endProcesses(AGENT_MARK, ({ pid, started }) => pid === program.pid && started === program.started);
  }

  /** Ends whatever still runs for any agent, as the app quits. */
  async close(): Promise<void> {
    this.isClosing = true;
    if (this.#count > 0) await endMarked((mark) => mark.startsWith(this.#run), this.#options.folder);
    this.#keeper?.kill();
  }

  /** A keeper that has ended is replaced with the next program. */
  #keep(): void {
    const { folder, keeper } = this.#options;
    if (this.#keeper !== undefined || folder === undefined || keeper === undefined) return;
    const started = keeper.spawn();
    this.#keeper = started;
    started.onExit(() => {
      if (this.#keeper === started) this.#keeper = undefined;
    });
    started.postMessage({ marks: this.#run, folder } satisfies KeptRun);
  }
}

async function endChild(child: ChildProcess, mark?: string): Promise<void> {
  // Windows keeps no list that tells whose a process is, and ends a tree by itself.
  if (process.platform === 'win32') return endProcessTree(child, 'SIGKILL');
  const isChild = (pid: number) => pid === child.pid && child.exitCode === null && child.signalCode === null;
  await endProcesses(AGENT_MARK, ({ pid, value }) => isChild(pid) || (mark !== undefined && value === mark));
}
