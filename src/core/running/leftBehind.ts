import { existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import {
  type DeclaredJob,
  type DeclaredStop,
  type FailedStop,
  failedStopSchema,
  type LeftBehindFacts,
  type LeftProgram,
  leftProgramSchema,
} from '../../shared/records/leftBehind.ts';
import type { LoadRun } from '../../shared/records/load.ts';
import { makeOwnerOnlyFile, makeOwnerOnlyFolder } from '../common/ownerOnlyFile.ts';
import { pathSegment } from '../common/pathSegment.ts';
import { type AppPaths, keptLeftoversFile } from '../common/paths.ts';
import { RecordFile } from '../common/recordFile.ts';
import type { AgentPrograms } from '../processes/agentPrograms.ts';
import type { EndedProcess } from '../processes/endProcesses.ts';
import { DECLARED_FILE, DeclaredRunning } from './declaredRunning.ts';
import { runKeptJobHere } from './keptJobHere.ts';
import { CANNOT_RUN, type CommandOutcome, isFolder, runTaskCommand } from './taskCommand.ts';

export interface LeftBehindHost {
  readonly paths: Pick<AppPaths, 'crewmatesDir'>;
  /** Holds the folders of jobs that outlive their tasks. */
  readonly keptRoot: string;
  /** Whether a task is over, as far as this computer knows. */
  readonly isClosed: (taskId: string) => boolean;
  readonly agentPrograms: Pick<AgentPrograms, 'begin' | 'endAgain' | 'endFor' | 'isClosing' | 'runs'>;
  readonly loadRuns: () => readonly LoadRun[];
  readonly limitMs?: number;
}

export type StopOutcome = Pick<DeclaredStop, 'id' | 'label'> & CommandOutcome;

/** What a close did about what its task had left running. */
export interface LeftoversReport {
  readonly stops: readonly StopOutcome[];
  readonly programs: readonly EndedProcess[];
  /** They outlive the task, with its blessing. */
  readonly jobs: readonly DeclaredJob[];
  /** A file that can't be read, and with it what the crewmate had set up: none of that was stopped. */
  readonly unread?: string;
}

export const REFUSED = { refused: 'refused' } as const;

const keptSchema = z.object({
  stops: z.array(failedStopSchema).default([]),
  programs: z.array(leftProgramSchema),
});
type Kept = z.infer<typeof keptSchema>;
interface LeftThings {
  readonly stops: readonly FailedStop[];
  readonly programs: readonly LeftProgram[];
}

/** Names the tasks that declared or left something, so that nobody has to look into every task's folder. */
const INDEX_FOLDER = '.left-running';

/**
 * Stops what a task's crewmate started and left running, and keeps what could not be stopped. Only the mark in a program's
 * environment tells whose it is: the captain's editor may have the same folder open.
 */
export class LeftBehind {
  readonly #host: LeftBehindHost;
  /** Their closes are still at it. */
  readonly #sweeping = new Set<string>();

  constructor(host: LeftBehindHost) {
    this.#host = host;
  }

  /** How a task's crewmate says what it sets up. */
  declaredBy(taskId: string): DeclaredRunning {
    makeOwnerOnlyFolder(this.#index);
    makeOwnerOnlyFile(join(this.#index, pathSegment(taskId)));
    return this.#declared(taskId);
  }

  /**
   * For a task whose record has closed and whose conversation has ended; its folders go only after that. `keepsJobs`: what
   * was to outlive it does. Whoever has told what came of it says so with `swept`: until then the next start goes on with
   * what is left. Answers nothing where the end of the app cuts it short.
   */
  async sweep(
    taskId: string,
    { keepsJobs, carriedTo }: { readonly keepsJobs: boolean; readonly carriedTo?: string | undefined },
  ): Promise<LeftoversReport | undefined> {
    const { agentPrograms } = this.#host;
    this.#sweeping.add(taskId);
    try {
      const own = this.#readDeclared(taskId);
      if (own && carriedTo !== undefined && this.declares(taskId)) this.declaredBy(carriedTo).takeOver(own);
      const { stops: declared, jobs } = own && carriedTo === undefined ? own : { stops: [], jobs: [] };
      const stops: StopOutcome[] = [];
      for (const stop of declared) {
        if (agentPrograms.isClosing) return;
        stops.push(await this.#runOnce(taskId, stop, () => this.#run(taskId, stop)));
      }
      for (const { id, label, folder, remove: command } of keepsJobs ? [] : jobs) {
        if (agentPrograms.isClosing) return;
        const order = { action: 'remove', command, folder, taskId } as const;
        const stop = { id, label, command, cwd: folder };
        stops.push(await this.#runOnce(taskId, stop, () => runKeptJobHere(this.#host, order)));
      }
      const programs = await agentPrograms.endFor(taskId);
      if (agentPrograms.isClosing) return;
      const survivors = programs.filter(({ outcome }) => outcome === 'survived');
      this.#keep(taskId, { stops: this.#file(taskId).read().stops, programs: survivors });
      const unread = own ? undefined : this.#declared(taskId).asidePath;
      return { stops, programs, jobs: keepsJobs ? jobs : [], ...(unread !== undefined && { unread }) };
    } finally {
      this.#sweeping.delete(taskId);
    }
  }

  swept(taskId: string): void {
    this.#declared(taskId).end();
    if (!existsSync(keptLeftoversFile(this.#host.paths, taskId))) this.#forget(taskId);
  }

  declares(taskId: string): boolean {
    return existsSync(join(this.#folder(taskId), DECLARED_FILE));
  }

  /** Closed tasks whose sweep the end of the app cut short. */
  cutShort(): readonly string[] {
    return this.#indexed().filter((taskId) => this.#isFinished(taskId) && this.declares(taskId));
  }

  /** What goes on although its task is over. Commands are for a look on this computer alone. */
  list({ commands = false } = {}): LeftBehindFacts {
    const kept = this.#indexed();
    const finished = kept.filter((taskId) => this.#isFinished(taskId));
    return {
      stops: finished.flatMap((task) =>
        this.#file(task)
          .read()
          .stops.map(({ command, cwd, ...stop }) => ({
            ...{ task, ...stop },
            ...(commands && { command, cwd }),
          })),
      ),
      programs: finished.flatMap((task) => this.#alive(task).map((program) => ({ task, ...program }))),
      runs: this.#host
        .loadRuns()
        .flatMap(({ taskId: task, ...run }) => (this.#isFinished(task) ? { task, ...run } : [])),
      kept: kept.toSorted(),
    };
  }

  /** Runs a stop again that has failed. */
  async rerun(taskId: string, stopId: string): Promise<StopOutcome | typeof REFUSED> {
    const stop = this.#stop(taskId, stopId);
    if (!stop) return REFUSED;
    const outcome = await this.#run(taskId, stop);
    await this.#host.agentPrograms.endFor(taskId);
    // Another look may have dropped it meanwhile.
    if (this.#stop(taskId, stopId)) {
      const { exitCode: _, ...rest } = stop;
      this.#replace(taskId, stopId, outcome.outcome === 'ran' ? undefined : { ...rest, ...outcome });
    }
    return { id: stop.id, label: stop.label, ...outcome };
  }

  /** Forgets a stop without running it. */
  drop(taskId: string, stopId: string): { readonly label: string } | typeof REFUSED {
    const stop = this.#stop(taskId, stopId);
    if (!stop) return REFUSED;
    this.#replace(taskId, stopId, undefined);
    return { label: stop.label };
  }

  /** Tries once more to end a survivor. */
  async end(taskId: string, pid: number): Promise<Pick<EndedProcess, 'name' | 'outcome'> | typeof REFUSED> {
    const program = this.#isFinished(taskId) && this.#alive(taskId).find((one) => one.pid === pid);
    if (!program) return REFUSED;
    const ended = await this.#host.agentPrograms.endAgain(program);
    this.#keep(taskId, { stops: this.#file(taskId).read().stops, programs: this.#alive(taskId) });
    return { name: program.name, outcome: ended.find((one) => one.pid === pid)?.outcome ?? 'ended' };
  }

  /** Nothing where it can't be read: that is not the same as nothing declared. */
  #readDeclared(taskId: string): ReturnType<DeclaredRunning['read']> | undefined {
    try {
      return this.#declared(taskId).read();
    } catch (error) {
      console.error(`[running] what ${taskId} had set up is not known:`, error);
      return undefined;
    }
  }

  /**
   * Runs what ends a thing that the task set up. It is written down as unfinished before it begins, and never runs again by
   * itself: should the app end meanwhile, nobody knows how far it came.
   */
  async #runOnce(
    taskId: string,
    stop: DeclaredStop,
    run: () => Promise<CommandOutcome>,
  ): Promise<StopOutcome> {
    this.#replace(taskId, stop.id, { ...stop, outcome: 'timed-out' });
    this.#declared(taskId).takeOff(stop.id);
    const outcome = await run().catch((error: unknown): CommandOutcome => {
      console.error(`[running] "${stop.label}" of ${taskId} could not be stopped:`, error);
      return { outcome: 'failed', exitCode: CANNOT_RUN };
    });
    const isDone = outcome.outcome === 'ran';
    // As the app quits it ends what runs, and that says nothing of the command.
    if (isDone || !this.#host.agentPrograms.isClosing) {
      this.#replace(taskId, stop.id, isDone ? undefined : { ...stop, ...outcome });
    }
    return { id: stop.id, label: stop.label, ...outcome };
  }

  #run(taskId: string, { command, cwd }: DeclaredStop): Promise<CommandOutcome> {
    // The working copy goes with the close.
    const folder = isFolder(cwd) ? cwd : this.#folder(taskId);
    return runTaskCommand(
      ...([this.#host.agentPrograms, taskId, { command, cwd: folder }, this.#host.limitMs] as const),
    );
  }

  #stop(taskId: string, stopId: string): FailedStop | undefined {
    if (!this.#isFinished(taskId)) return;
    return this.#file(taskId)
      .read()
      .stops.find(({ id }) => id === stopId);
  }

  #replace(taskId: string, stopId: string, by: FailedStop | undefined): void {
    const { stops, programs } = this.#file(taskId).read();
    this.#keep(taskId, {
      programs,
      stops: [...stops.filter(({ id }) => id !== stopId), ...(by ? [by] : [])],
    });
  }

  #isFinished(taskId: string): boolean {
    return this.#host.isClosed(taskId) && !this.#sweeping.has(taskId);
  }

  #alive(taskId: string): readonly LeftProgram[] {
    return this.#file(taskId)
      .read()
      .programs.filter((program) => this.#host.agentPrograms.runs(program));
  }

  #keep(taskId: string, { stops, programs }: LeftThings): void {
    if (stops.length + programs.length === 0) {
      // What is still declared is found by its name in the index.
      if (this.declares(taskId)) rmSync(keptLeftoversFile(this.#host.paths, taskId), { force: true });
      else this.#forget(taskId);
      return;
    }
    this.#file(taskId).write({
      stops: [...stops],
      programs: programs.map(({ pid, name, started }) => ({ pid, name, started })),
    });
    makeOwnerOnlyFolder(this.#index);
    makeOwnerOnlyFile(join(this.#index, pathSegment(taskId)));
  }

  #forget(taskId: string): void {
    rmSync(keptLeftoversFile(this.#host.paths, taskId), { force: true });
    rmSync(join(this.#index, pathSegment(taskId)), { force: true });
  }

  /** A task whose folder has gone is forgotten. */
  #indexed(): readonly string[] {
    if (!existsSync(this.#index)) return [];
    return readdirSync(this.#index).filter((taskId) => {
      const isThere = existsSync(this.#folder(taskId));
      if (!isThere) this.#forget(taskId);
      return isThere;
    });
  }

  #declared(taskId: string): DeclaredRunning {
    return new DeclaredRunning(taskId, this.#folder(taskId), this.#host.keptRoot);
  }

  #folder(taskId: string): string {
    return join(this.#host.paths.crewmatesDir, pathSegment(taskId));
  }

  get #index(): string {
    return join(this.#host.paths.crewmatesDir, INDEX_FOLDER);
  }

  #file(taskId: string): RecordFile<Kept> {
    return new RecordFile(keptLeftoversFile(this.#host.paths, taskId), keptSchema, {
      stops: [],
      programs: [],
    });
  }
}
