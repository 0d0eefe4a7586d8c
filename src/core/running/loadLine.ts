import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { z } from 'zod';
import {
  type LoadClaim,
  type LoadDemand,
  type LoadReceipt,
  type LoadRun,
  loadRunSchema,
} from '../../shared/records/load.ts';
import type { ComputerResourceReading } from '../../shared/records/resources.ts';
import { RecordFile } from '../common/recordFile.ts';
import type { ProcessReading } from '../processes/processReadings.ts';
import type { ComputerLook } from './computerUse.ts';
import { type LoadDecision, LoadJournal } from './loadJournal.ts';
import { resourceCapacity, wholeCapacity } from './resourceCapacity.ts';

/** From then on no later run passes the one that waits longest. */
export const LOAD_PATIENCE_MS = 10 * 60_000;
/** After this long a run is refused that waits for the computer alone: whoever declared it has to decide what to do. */
export const LOAD_HOPE_MS = 30 * 60_000;

/** One process, as the line knows it again. */
export interface LoadProcess {
  readonly pid: number;
  readonly started: string;
  /** The task whose it is. */
  readonly owner?: string | undefined;
  /** The heavy run that it belongs to. */
  readonly load?: string | undefined;
}

export interface LoadLineOptions {
  /** Holds the runs, and a journal of what was decided. */
  readonly folder: string;
  /** A new look at this computer. */
  readonly look: () => Promise<ComputerLook>;
  readonly findProcess: (pid: number) => LoadProcess | undefined;
  /** Milliseconds that never go back. */
  readonly now: () => number;
  readonly wallClock: () => number;
}

const heldRunSchema = loadRunSchema.extend({
  supervisor: z.object({ pid: z.int(), started: z.string() }),
});

interface HeldRun extends z.infer<typeof heldRunSchema> {
  since: number;
  /** The run's own process, and when the line saw that it runs. */
  payload?: Pick<LoadProcess, 'pid' | 'started'>;
  verifiedAt?: number;
  /** Its use shows in the readings by now. */
  isCovered?: boolean;
  /** Its program has ended; what that left running shows in the readings. */
  isOver?: boolean;
  residentBytes?: number;
}

/** Why a claim gets no place, in words for a crewmate. */
export class LoadRefusedError extends Error {
  override readonly name = 'LoadRefusedError';
}

/** What a task may ask of the line. */
export interface TaskLoad {
  claim(claim: LoadClaim): Promise<LoadRun>;
  read(id: string): Promise<LoadRun>;
  receipt(receipt: LoadReceipt): LoadRun;
}

/**
 * Lets the crew's heavy runs start while this computer has room for them; the others wait their turn. A run counts from
 * the moment it is let in, so that two of the same moment never take the same room.
 */
export class LoadLine {
  readonly #options: LoadLineOptions;
  readonly #file: RecordFile<{ readonly runs: readonly z.infer<typeof heldRunSchema>[] }>;
  readonly #journal: LoadJournal;
  #runs: readonly HeldRun[];
  #reading: ComputerResourceReading = { status: 'unknown', reason: 'not-read' };
  /** Since when no run is let in. */
  #aloneSince: number | undefined;
  /** Runs that were given up, with what their commands are still to hear. */
  readonly #hopeless = new Map<string, string>();

  constructor(options: LoadLineOptions) {
    this.#options = options;
    const schema = z.object({ runs: z.array(heldRunSchema) });
    this.#file = new RecordFile(join(options.folder, 'holds.json'), schema, { runs: [] });
    this.#journal = new LoadJournal(join(options.folder, 'journal.jsonl'), options.wallClock);
    // The crew's programs end with the app, so hardly ever one of these still runs.
    const runs = this.#file.read().runs.filter(({ supervisor }) => this.#isThere(supervisor));
    this.#runs = runs.map((run) => ({ ...run, since: options.now() }));
  }

  forTask(taskId: string): TaskLoad {
    const own = (id: string) => {
      const run = this.#runs.find((one) => one.id === id && one.taskId === taskId);
      if (run) return run;
      const why = this.#hopeless.get(id) ?? 'This run is no longer in the heavy-run line.';
      this.#hopeless.delete(id);
      throw new LoadRefusedError(why);
    };
    return {
      claim: (claim) => this.#claim(taskId, claim),
      read: async (id) => {
        this.observe(await this.#options.look());
        return runOf(own(id));
      },
      receipt: (receipt) => runOf(this.#confirm(own(receipt.id), receipt)),
    };
  }

  /** Takes in what the computer does now, lets go of runs that ended, and lets in what fits. */
  observe({ at, reading, processes }: ComputerLook): void {
    this.#reading = reading;
    const sampled = reading.status === 'fresh' ? reading.observation.sampleMs + reading.ageMs : 0;
    const before = this.#runs;
    for (const run of before) {
      if (run.verifiedAt !== undefined && reading.status === 'fresh' && at - sampled >= run.verifiedAt) {
        run.isCovered = true;
      }
    }
    if (processes) this.#runs = before.filter((run) => this.#goesOn(run, at, processes));
    this.reconsider();
  }

  /** Weighs the waiting runs against what is free now. */
  reconsider(): void {
    const capacity = this.#remaining();
    const waiting = this.#runs.filter(({ state }) => state === 'waiting');
    let isClosed = false;
    for (const run of waiting) {
      const isPatient = this.#options.now() - run.since >= LOAD_PATIENCE_MS;
      const isAlone = this.#isAlone();
      const waitsFor = isClosed ? 'turn' : lacking(run.demand, capacity, isPatient && isAlone);
      if (waitsFor && run === waiting[0] && this.#isHopeless(run)) {
        this.#giveUp(run, capacity);
        continue;
      }
      // Only the oldest can have got here without being let in before.
      if (run === waiting[0] && isPatient && waitsFor) isClosed = true;
      if (waitsFor) {
        if (run.waitsFor !== waitsFor) this.#note('blocked', run, capacity);
        run.waitsFor = waitsFor;
        continue;
      }
      this.#note('admitted', run, capacity);
      run.state = 'running';
      delete run.waitsFor;
      if (capacity) take(capacity, run.demand);
    }
    this.#save();
  }

  #isAlone(): boolean {
    const isAlone = !this.#runs.some(({ state, isOver }) => state === 'running' && !isOver);
    this.#aloneSince = isAlone ? (this.#aloneSince ?? this.#options.now()) : undefined;
    return isAlone;
  }

  /** No end of another run can let it in. */
  #isHopeless({ since }: HeldRun): boolean {
    if (this.#aloneSince === undefined) return false;
    return this.#options.now() - Math.max(since, this.#aloneSince) >= LOAD_HOPE_MS;
  }

  #giveUp(run: HeldRun, capacity: LoadDemand | null): void {
    const minutes = LOAD_HOPE_MS / 60_000;
    const why = capacity
      ? `for ${inGigabytes(run.demand.memoryBytes)} of memory with no other run in its way, and only ${inGigabytes(capacity.memoryBytes)} are free. Declare less, or try again later.`
      : 'since nobody can read what this computer has free. Run it without this command.';
    this.#hopeless.set(run.id, `Nothing was started. This run has waited ${minutes} minutes ${why}`);
    this.#runs = this.#runs.filter((one) => one !== run);
    this.#note('refused', run, capacity);
  }

  snapshot(): { readonly runs: readonly LoadRun[]; readonly capacity: LoadDemand | null } {
    const capacity = this.#remaining();
    const cpu = Math.round((capacity?.cpu ?? 0) * 100) / 100;
    return { runs: this.runs(), capacity: capacity && { ...capacity, cpu } };
  }

  runs(): readonly LoadRun[] {
    return this.#runs.map(runOf);
  }

  /** The tasks that declared runs; looks at nothing. */
  taskIds(): readonly string[] {
    return [...new Set(this.#runs.map(({ taskId }) => taskId))];
  }

  async #claim(taskId: string, { pid, demand }: LoadClaim): Promise<LoadRun> {
    const supervisor = this.#options.findProcess(pid);
    if (supervisor?.owner !== taskId) {
      throw new LoadRefusedError("Only a program of this task's own can declare a run.");
    }
    // What a run starts runs within it, and would otherwise wait for it.
    const outer = this.#runs.find(({ id }) => id === supervisor.load);
    if (outer) return runOf(outer);
    const look = await this.#options.look();
    if (look.processes === null) {
      throw new LoadRefusedError(
        'There is no heavy-run line, since the programs of this computer can not be read. Run it without this command.',
      );
    }
    this.#refuseTooLarge(taskId, demand, look.reading);
    const isSame = (run: HeldRun) =>
      run.taskId === taskId &&
      isSameProcess(run.supervisor, supervisor) &&
      run.demand.cpu === demand.cpu &&
      run.demand.memoryBytes === demand.memoryBytes;
    const held = this.#runs.find(isSame);
    if (held) {
      this.observe(look);
      return runOf(held);
    }
    const run: HeldRun = {
      ...{ id: randomUUID(), taskId, demand, state: 'waiting', at: this.#options.wallClock() },
      supervisor: { pid, started: supervisor.started },
      since: this.#options.now(),
    };
    this.#note('wait', run);
    this.#runs = [...this.#runs, run];
    this.observe(look);
    return runOf(run);
  }

  #refuseTooLarge(taskId: string, demand: LoadDemand, reading: ComputerResourceReading): void {
    if (reading.status !== 'fresh') return;
    const most = wholeCapacity(reading);
    if (demand.cpu <= most.cpu && demand.memoryBytes <= most.memoryBytes) return;
    this.#journal.add({ event: 'refused', taskId, capacity: most });
    throw new LoadRefusedError(
      `This computer never has room for that: the most that a run can declare here is --cpu ${floored(most.cpu)} --memory ${inGigabytes(most.memoryBytes)}.`,
    );
  }

  #confirm(run: HeldRun, { pid }: LoadReceipt): HeldRun {
    const payload = this.#options.findProcess(pid);
    const supervisor = this.#options.findProcess(run.supervisor.pid);
    const isConfirmed =
      run.state === 'running' &&
      payload?.load === run.id &&
      supervisor !== undefined &&
      isSameProcess(run.supervisor, supervisor);
    if (!isConfirmed) {
      this.#runs = this.#runs.filter((one) => one !== run);
      this.#note('ended', run);
      this.#save();
      throw new LoadRefusedError('That process is not of a living admitted group, so the run has no place.');
    }
    // A run within this one has its place already, and may end long before it.
    if (run.payload) return run;
    run.payload = payload;
    run.verifiedAt = this.#options.now();
    return run;
  }

  #goesOn(run: HeldRun, at: number, processes: readonly ProcessReading[]): boolean {
    // It came after the look.
    if (run.since > at) return true;
    const isThere = (one: Pick<LoadProcess, 'pid' | 'started'>) =>
      processes.some((other) => !other.exited && isSameProcess(one, other));
    const group = processes.filter(({ load, exited }) => load === run.id && !exited);
    const isGone = group.length === 0 && !isThere(run.supervisor);
    const isSeen = run.payload !== undefined && (run.verifiedAt ?? at) < at;
    run.isOver = isSeen && run.payload !== undefined && !isThere(run.payload);
    if (group.length > 0) run.residentBytes = group.reduce((sum, one) => sum + one.residentBytes, 0);
    if (!isGone && !(run.isOver && group.length === 0)) return true;
    this.#note('ended', run);
    return false;
  }

  /** What is free once every run that was let in has got all it declared. */
  #remaining(): LoadDemand | null {
    const free = resourceCapacity(this.#reading);
    if (!free) return null;
    const remaining = { ...free };
    for (const { state, demand, isOver, isCovered, residentBytes = 0 } of this.#runs) {
      if (state !== 'running' || isOver) continue;
      // What it really uses is missing from the reading already.
      if (!isCovered) remaining.cpu -= demand.cpu;
      remaining.memoryBytes -= Math.max(0, demand.memoryBytes - residentBytes);
    }
    return { cpu: Math.max(0, remaining.cpu), memoryBytes: Math.max(0, remaining.memoryBytes) };
  }

  #isThere(process: Pick<LoadProcess, 'pid' | 'started'>): boolean {
    return this.#options.findProcess(process.pid)?.started === process.started;
  }

  #note(event: LoadDecision['event'], { taskId }: HeldRun, capacity?: LoadDemand | null): void {
    this.#journal.add({ event, taskId, ...(capacity !== undefined && { capacity }) });
  }

  #save(): void {
    const runs = this.#runs.map((run) => ({ ...runOf(run), supervisor: run.supervisor }));
    const text = JSON.stringify(runs);
    if (text === this.#saved) return;
    this.#saved = text;
    try {
      this.#file.write({ runs });
    } catch (error) {
      console.error('[load] The runs in the heavy-run line could not be saved:', error);
    }
  }

  #saved = '[]';
}

const GIB = 1024 ** 3;

function floored(value: number): number {
  return Math.floor(value * 10) / 10;
}

/** As the command takes it. */
function inGigabytes(bytes: number): string {
  return `${floored(bytes / GIB)}GB`;
}

function isSameProcess(
  one: Pick<LoadProcess, 'pid' | 'started'>,
  other: Pick<LoadProcess, 'pid' | 'started'>,
): boolean {
  return one.pid === other.pid && one.started === other.started;
}

function runOf({ id, taskId, state, demand, at, waitsFor }: HeldRun): LoadRun {
  return { ...{ id, taskId, state, demand, at }, ...(waitsFor && { waitsFor }) };
}

/** What keeps a run waiting; nothing where it fits. One that waited long needs free memory alone. */
function lacking(demand: LoadDemand, capacity: LoadDemand | null, isMemoryEnough: boolean) {
  if (!capacity) return 'reading';
  if (demand.memoryBytes > capacity.memoryBytes) return 'memory';
  return demand.cpu > capacity.cpu && !isMemoryEnough ? 'cpu' : undefined;
}

function take(capacity: { cpu: number; memoryBytes: number }, demand: LoadDemand): void {
  capacity.cpu = Math.max(0, capacity.cpu - demand.cpu);
  capacity.memoryBytes = Math.max(0, capacity.memoryBytes - demand.memoryBytes);
}
