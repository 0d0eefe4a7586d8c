import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { placedTaskFolders, placedTaskIdSchema } from '../../shared/link/placedWork.ts';
import { errorCode } from '../common/errorCode.ts';
import { NumberedLog } from '../common/numberedLog.ts';
import { RecordFile } from '../common/recordFile.ts';
import { removeAll } from '../common/removeWhole.ts';
import type { WorkHome } from '../connection/workLink.ts';
import { EventLine } from './eventLine.ts';
import { OrderBook } from './orderBook.ts';
import type { WorkFolder } from './workFolder.ts';

const exitSchema = z.object({
  jobId: z.string(),
  command: z.string(),
  exitCode: z.int().nullable(),
  durationMs: z.number(),
  tail: z.string(),
  interrupted: z.enum(['quit', 'client', 'crash']).optional(),
});
export type PlacedJobExit = Readonly<z.infer<typeof exitSchema>>;

const stateSchema = z.object({
  /** When the home closed it, which is for good. */
  closedAt: z.number().nullable(),
  /** What goes on with the conversation that the task has here. */
  conversation: z.object({ backend: z.enum(['claude', 'pi']), token: z.string() }).nullable(),
  /** Ends of jobs that the home hasn't answered yet. */
  exits: z.array(exitSchema),
});
type State = Readonly<z.infer<typeof stateSchema>>;

const NEW: State = { closedAt: null, conversation: null, exits: [] };

/** For so long the home can still copy what a closed task has here. */
const CLOSED_KEPT_MS = 7 * 24 * 60 * 60 * 1_000;

/** What this computer keeps of one task: how it stands, what it was ordered, and what its home still has to hear. */
export class PlacedTask {
  readonly id: string;
  readonly folders: ReturnType<typeof placedTaskFolders>;
  readonly orders: OrderBook;
  readonly events: NumberedLog;
  readonly line: EventLine;
  readonly #file: RecordFile<State>;

  constructor(
    id: string,
    folder: Pick<WorkFolder, 'tasks' | 'worktreesDir'>,
    link: { readonly home: Pick<WorkHome, 'invoke'>; readonly onProblem: (line: string) => void },
  ) {
    this.id = id;
    this.folders = placedTaskFolders(folder.tasks, id, folder.worktreesDir);
    const at = (name: string) => join(this.folders.root, name);
    this.#file = new RecordFile(at('state.json'), stateSchema, NEW);
    this.orders = new OrderBook(at('orders.jsonl'));
    this.events = new NumberedLog(at('events.log'));
    this.line = new EventLine({ task: id, log: this.events, ...link });
    this.#tellCutTurn();
  }

  state(): State {
    return this.#file.read();
  }

  change(change: Partial<State>): void {
    this.#file.write({ ...this.#file.read(), ...change });
  }

  /** Numbers an event, and tells the home of it. */
  tell(event: unknown): void {
    this.events.append(event);
    this.line.send();
  }

  async close(): Promise<void> {
    await this.line.close();
    await this.events.close();
  }

  /** The turn that ran when the last run ended is over, and nobody knows how far it got. */
  #tellCutTurn(): void {
    const { running } = this.orders;
    if (!running) return;
    const told = this.events
      .after(0, Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY)
      .map(({ text }): Readonly<Record<string, unknown>> => JSON.parse(text))
      .filter(({ turn }) => turn === running.turn);
    if (!told.some(({ type }) => type === 'turn_started')) {
      this.events.append({ type: 'turn_started', ...running });
    }
    if (!told.some(({ type }) => type === 'turn_ended')) {
      this.events.append({ type: 'turn_ended', ...running, outcome: 'cut' });
    }
    // Should this run end before they are written, the next one finds the turn running again.
    void this.events.save().then(() => this.orders.ended(running.turn));
  }
}

/** The tasks that the home placed on this computer, each by a folder of its own. */
export class PlacedTasks {
  readonly #folder: Pick<WorkFolder, 'tasks' | 'worktreesDir'>;
  readonly #link: ConstructorParameters<typeof PlacedTask>[2];
  readonly #tasks = new Map<string, PlacedTask>();

  constructor(
    folder: Pick<WorkFolder, 'tasks' | 'worktreesDir'>,
    link: ConstructorParameters<typeof PlacedTask>[2],
  ) {
    this.#folder = folder;
    this.#link = link;
  }

  /** Throws for a name that is no task's, before any path is made of it. */
  get(id: string): PlacedTask {
    const known = this.#tasks.get(id);
    if (known) return known;
    const task = new PlacedTask(id, this.#folder, this.#link);
    this.#tasks.set(id, task);
    return task;
  }

  has(id: string): boolean {
    return this.#tasks.has(id) || existsSync(placedTaskFolders(this.#folder.tasks, id).root);
  }

  /** Every task that has a folder here. */
  all(): readonly PlacedTask[] {
    return namesIn(this.#folder.tasks).flatMap((name) =>
      placedTaskIdSchema.safeParse(name).success ? this.get(name) : [],
    );
  }

  /** Deletes what is left of work that was closed a week ago, and of which the home keeps all that was told. */
  sweep(now: number): void {
    for (const task of this.all()) {
      const { closedAt, exits } = task.state();
      const isDone = closedAt !== null && exits.length === 0 && task.events.seq === task.events.dropped;
      if (!isDone || now - closedAt < CLOSED_KEPT_MS) continue;
      this.#tasks.delete(task.id);
      void removeAll(task.folders.root);
    }
  }

  async close(): Promise<void> {
    await Promise.all([...this.#tasks.values()].map((task) => task.close()));
  }
}

function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}
