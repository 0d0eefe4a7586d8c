import type { TaskRecord } from '../../shared/records/task.ts';
import type { TaskConcern, TaskEvent } from '../../shared/records/taskEvent.ts';
import { throwLater } from '../common/throwLater.ts';
import type { AppDatabase } from '../storage/database.ts';
import { ProjectTagStore } from '../storage/projectTagStore.ts';
import { prepared } from '../storage/statements.ts';
import { AskStore } from '../storage/tasks/askStore.ts';
import { TaskCardClickStore } from '../storage/tasks/cardClickStore.ts';
import { type NewTaskEvent, TaskEventStore } from '../storage/tasks/eventStore.ts';
import { TaskFilingStore } from '../storage/tasks/filingStore.ts';
import { TaskLinkStore } from '../storage/tasks/linkStore.ts';
import { TaskOriginStore } from '../storage/tasks/originStore.ts';
import { ProjectStore } from '../storage/tasks/projectStore.ts';
import { TaskSessionStore } from '../storage/tasks/sessionStore.ts';
import { removeEveryTask, removeTask } from '../storage/tasks/taskRemoval.ts';
import {
  readTaskRows,
  type SavedRow,
  TASK_TABLES,
  unfitColumn,
  writeTaskRows,
} from '../storage/tasks/taskRows.ts';
import { type TaskPatch, TaskStore } from '../storage/tasks/taskStore.ts';
import { milestoneReaders } from './eventReaders.ts';
import type { GateCard } from './gates.ts';
import { TaskGraphRefusal } from './refusals.ts';

/** How many lines a timeline holds before its oldest ordinary ones are folded. */
export const TIMELINE_CAP = 500;

/** What one write did, as every listener hears it once. */
export interface TaskChange {
  /** Rises with every change, also across restarts. */
  readonly seq: number;
  /** The tasks that were written. */
  readonly taskIds: readonly string[];
  /** The lines that were added, in order. */
  readonly events: readonly TaskEvent[];
  readonly removed: readonly string[];
}

export type TaskChangeListener = (change: TaskChange) => void;

/** A line as the service's parts write it; its time is the write's. */
export type EventOf = Pick<NewTaskEvent, 'taskId' | 'actor' | 'kind' | 'text'> &
  Partial<Pick<NewTaskEvent, 'data' | 'ref' | 'feed' | 'captainText'>>;

interface OpenWrite {
  readonly at: number;
  /** The change's number is the one after this. */
  readonly seqBefore: number;
  readonly taskIds: Set<string>;
  readonly removed: Set<string>;
  readonly events: TaskEvent[];
  /** Tasks whose place in the graph moved, so that what waits on them may wait for something else now. */
  readonly moved: Set<string>;
}

/** What a patch holds when it moves the task in the graph. */
const GRAPH_FIELDS: readonly (keyof TaskPatch)[] = [
  'status',
  'parentId',
  'gate',
  'startPolicy',
  'startNotice',
];

const NEXT_SEQ = `INSERT INTO sequences (name, value) VALUES ('board', 1)
  ON CONFLICT (name) DO UPDATE SET value = value + 1`;

/** The one way into the tables of tasks: the parts of the service write through it and share its transaction. */
export class TaskWriter {
  readonly tasks: TaskStore;
  readonly events: TaskEventStore;
  readonly links: TaskLinkStore;
  readonly asks: AskStore;
  readonly origins: TaskOriginStore;
  readonly clicks: TaskCardClickStore;
  readonly filings: TaskFilingStore;
  readonly sessions: TaskSessionStore;
  readonly projects: ProjectStore;
  readonly projectTags: ProjectTagStore;
  /** The open cards about a task, once whoever keeps cards has said how to read them. */
  cardsAbout: (taskId: string) => readonly GateCard[] = () => [];
  readonly #db: AppDatabase;
  readonly #clock: () => number;
  readonly #listeners = new Set<TaskChangeListener>();
  readonly #untold: TaskChange[] = [];
  #telling = false;
  #open: OpenWrite | undefined;
  /** Called at the end of each write, inside its transaction, with the tasks that moved in the graph. */
  #settle: (moved: ReadonlySet<string>) => void = () => {};

  constructor(db: AppDatabase, clock: () => number) {
    this.#db = db;
    this.#clock = clock;
    this.tasks = new TaskStore(db);
    this.events = new TaskEventStore(db);
    this.links = new TaskLinkStore(db);
    this.asks = new AskStore(db);
    this.origins = new TaskOriginStore(db);
    this.clicks = new TaskCardClickStore(db);
    this.filings = new TaskFilingStore(db);
    this.sessions = new TaskSessionStore(db);
    this.projects = new ProjectStore(db);
    this.projectTags = new ProjectTagStore(db);
  }

  settleWith(settle: (moved: ReadonlySet<string>) => void): void {
    this.#settle = settle;
  }

  /** The time of the write under way, which everything in it carries; else the time now. */
  get now(): number {
    return this.#open?.at ?? this.#clock();
  }

  get writing(): boolean {
    return this.#open !== undefined;
  }

  /**
   * Runs `work` as one change. A write inside another joins it. A throw undoes the write, and nobody hears of it;
   * where a caller catches the throw of an inner write, that one alone is undone.
   */
  write<T>(work: () => T): T {
    if (this.#open !== undefined) return this.#db.transaction(work);
    const open: OpenWrite = {
      at: this.#clock(),
      seqBefore: this.seq(),
      taskIds: new Set(),
      removed: new Set(),
      events: [],
      moved: new Set(),
    };
    this.#open = open;
    try {
      return this.#db.transaction(() => {
        const result = work();
        this.#settle(open.moved);
        const seq = this.seq();
        if (seq !== open.seqBefore) this.#db.afterCommit(() => this.#tell(changeOf(open, seq)));
        // The listeners run before this call is over, and what they write is a change of its own.
        this.#open = undefined;
        return result;
      });
    } finally {
      this.#open = undefined;
    }
  }

  /** Runs `then` once the write under way is kept, before its listeners hear of it. */
  afterKept(then: () => void): void {
    this.#db.afterCommit(then);
  }

  /** The number of the newest change. */
  seq(): number {
    const row = prepared(this.#db, "SELECT value FROM sequences WHERE name = 'board'").get();
    return Number(row?.value ?? 0);
  }

  onChange(listener: TaskChangeListener): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  mustGet(id: string): TaskRecord {
    const task = this.tasks.get(id);
    if (task === undefined) throw noTask(id);
    return task;
  }

  /** Writes the given fields of a task. Callers leave out what does not change. */
  patch(id: string, patch: TaskPatch): void {
    this.tasks.patch(id, { ...patch, updatedAt: this.now });
    this.touch(id);
    if (patch.branch !== undefined) this.tasks.changes.project(this.mustGet(id));
    if (GRAPH_FIELDS.some((field) => patch[field] !== undefined)) this.moved(id);
  }

  /** Writes the time of a change that lies in the task's sub-records. */
  touched(id: string): void {
    this.patch(id, {});
  }

  /** Has the change name a task whose own row stays as it is. Nothing is written for a task that isn't there. */
  touch(id: string): void {
    if (!this.tasks.has(id)) throw noTask(id);
    const open = this.#number();
    // What is undone with an inner write is never told: its place in this list goes with it.
    this.#db.afterCommit(() => open.taskIds.add(id));
  }

  moved(id: string): void {
    this.#number().moved.add(id);
  }

  /** Removes a task as if it had never been filed: its parts lie where it lay, and what waited for it waits no longer. */
  remove(id: string): void {
    this.write(() => {
      const task = this.tasks.get(id);
      if (task === undefined) return;
      const { parentId } = task;
      const waiters = this.links.listFrom(id).flatMap(({ type, toId }) => (type === 'blocks' ? toId : []));
      for (const part of this.tasks.childIds(id)) this.patch(part, { parentId });
      removeTask(this.#db, id);
      this.#removed([id]);
      for (const waiter of waiters) {
        this.touched(waiter);
        this.moved(waiter);
      }
      if (parentId !== null) this.moved(parentId);
    });
  }

  /** Removes every task; answers how many there were. */
  removeAll(): number {
    return this.write(() => {
      const ids = removeEveryTask(this.#db);
      this.#removed(ids);
      return ids.length;
    });
  }

  savedRows(): ReadonlyMap<string, readonly SavedRow[]> {
    return new Map(TASK_TABLES.map((table) => [table, readTaskRows(this.#db, table)]));
  }

  /** Adds records as they were saved elsewhere. Whatever would touch a record that is here refuses them all. */
  takeIn(rows: ReadonlyMap<string, readonly SavedRow[]>): void {
    for (const { id, key } of rows.get('tasks') ?? []) {
      if (this.tasks.has(String(id))) throw new Error(`Import refused: task "${id}" already exists`);
      const holder = key === null ? undefined : this.tasks.resolve(String(key));
      if (holder) throw new Error(`Import refused: the key ${key} belongs to task "${holder.id}"`);
    }
    for (const { id, key } of rows.get('projects') ?? []) {
      const holder = this.projects.byKey(String(key));
      if (holder && holder.id !== id) {
        throw new Error(`Import refused: project key ${key} belongs to "${holder.id}"`);
      }
    }
    for (const [table, own] of rows) {
      const unfit = own
        .map((row) => unfitColumn(this.#db, table, row))
        .find((column) => column !== undefined);
      if (unfit !== undefined) throw new Error(`Import refused: ${table} has no "${unfit}"`);
    }
    this.write(() => {
      writeTaskRows(this.#db, rows);
      for (const { id } of rows.get('tasks') ?? []) {
        this.touch(String(id));
        this.moved(String(id));
      }
    });
  }

  /** Adds one line to a task's timeline, which the named other tasks read as well. */
  addEvent(event: EventOf, concerns: Iterable<TaskConcern> = []): TaskEvent {
    const saved = this.events.add({ data: null, ref: null, feed: false, ...event, at: this.now }, concerns);
    this.events.fold(event.taskId, TIMELINE_CAP);
    this.touched(event.taskId);
    const open = this.#number();
    this.#db.afterCommit(() => open.events.push(saved));
    return saved;
  }

  /** Adds a line that the tasks around this one read too: it was filed, started, closed, linked or unlinked. */
  addMilestone(event: EventOf, alsoConcerns: readonly TaskConcern[] = []): TaskEvent {
    const concerns = [...alsoConcerns, ...milestoneReaders(this, event.taskId)];
    return this.addEvent(
      event,
      concerns.filter(({ taskId }) => taskId !== event.taskId),
    );
  }

  /** Tells the listeners that what is shown of these tasks changed, although no record did. */
  announce(ids: readonly string[]): void {
    this.write(() => {
      this.#number();
      for (const id of ids) this.touch(id);
    });
  }

  #removed(ids: readonly string[]): void {
    const open = this.#number();
    this.#db.afterCommit(() => {
      for (const id of ids) open.removed.add(id);
    });
  }

  /** The write under way, which takes its number as soon as it changes something. */
  #number(): OpenWrite {
    if (this.#open === undefined) throw new Error('Tasks are written only inside a write of their service');
    if (this.seq() === this.#open.seqBefore) prepared(this.#db, NEXT_SEQ).run();
    return this.#open;
  }

  /** A listener may write as well: the others hear of that after the change they are being told now. */
  #tell(change: TaskChange): void {
    this.#untold.push(change);
    if (this.#telling) return;
    this.#telling = true;
    for (let next = this.#untold.shift(); next !== undefined; next = this.#untold.shift()) {
      for (const listener of [...this.#listeners]) {
        try {
          listener(next);
        } catch (error) {
          throwLater(error);
        }
      }
    }
    this.#telling = false;
  }
}

function noTask(id: string): TaskGraphRefusal {
  return new TaskGraphRefusal(`No task is named "${id}".`);
}

function changeOf({ taskIds, removed, events }: OpenWrite, seq: number): TaskChange {
  return {
    seq,
    taskIds: [...taskIds].filter((id) => !removed.has(id)),
    events: events.filter(({ taskId }) => !removed.has(taskId)),
    removed: [...removed],
  };
}
