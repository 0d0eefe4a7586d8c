import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { pathSegment } from '../common/pathSegment.ts';
import { KEPT_TASK_PARTS } from '../common/paths.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { refuseMounts } from '../processes/mounts.ts';
import { closedTasks } from './closedTasks.ts';
import type { TaskService } from './taskService.ts';
import { walkTasks } from './walk.ts';

/** For how long the files of a closed task stay in any case. */
export const LEFTOVER_AGE_MS = 7 * 24 * 60 * 60_000;

export interface ClosedTaskFilesOptions {
  /** One folder for each task, named by its id. */
  readonly crewmatesDir: string;
  readonly tasks: Pick<
    TaskService,
    'archive' | 'graph' | 'listLive' | 'note' | 'onChange' | 'readProjection' | 'resolve'
  >;
  /** Takes a folder away, and returns before it is deleted. */
  readonly deleteInBackground: (folder: string) => void;
  readonly now: () => number;
}

/**
 * Removes what closed tasks leave in their folders, once nobody can need it: neither a live task nor anything that one
 * builds on. What the closed record itself shows stays.
 */
export class ClosedTaskFiles {
  readonly #options: ClosedTaskFilesOptions;
  /** Most closed tasks were looked at before, and nothing comes to them any more. */
  readonly #cleared = new Set<string>();
  #running: Promise<void> | undefined;
  #isAskedAgain = false;

  constructor(options: ClosedTaskFilesOptions) {
    this.#options = options;
  }

  /** One pass over all closed tasks. */
  async sweep(): Promise<void> {
    const { crewmatesDir, tasks, now } = this.#options;
    const closedBy = now() - LEFTOVER_AGE_MS;
    const folders = (await unlessMissing(readdir(crewmatesDir, { withFileTypes: true }))) ?? [];
    // What is a link leads to somebody else's files.
    const own = new Set(folders.flatMap((entry) => (entry.isDirectory() ? entry.name : [])));
    const due = tasks.archive
      .listClosedRetentionFields()
      .filter(({ id, closedAt }) => closedAt !== null && closedAt < closedBy && !this.#cleared.has(id))
      .filter(({ id }) => own.has(pathSegment(id)));
    if (due.length === 0) return;
    const needed = tasks.readProjection(() => this.#needed());
    for (const { id } of due) {
      if (needed.has(id)) continue;
      this.#cleared.add(id);
      await this.#clear(id).catch((error: unknown) => {
        console.error(`[tasks] The files that closed task ${id} left stay until the next start:`, error);
      });
    }
  }

  /** From now on each close of a task asks for a pass. Answers what ends that. */
  watch(): () => void {
    return this.#options.tasks.onChange((change) => {
      if (closedTasks(change).length > 0) this.ask();
    });
  }

  /** Passes never overlap: whatever asks while one runs is served by one more. */
  ask(): void {
    this.#isAskedAgain = this.#running !== undefined;
    this.#running ??= this.#run();
  }

  /** Resolves once no pass is under way or asked for. */
  async settled(): Promise<void> {
    await this.#running;
  }

  async #run(): Promise<void> {
    do {
      // The write that asked is heard by everybody else first.
      await Promise.resolve();
      this.#isAskedAgain = false;
      try {
        await this.sweep();
      } catch (error) {
        console.error("[tasks] the pass over closed tasks' leftover files failed:", error);
      }
    } while (this.#isAskedAgain);
    this.#running = undefined;
  }

  /** Every live task, and whatever those wait for, were found on or build on, also by way of closed ones. */
  #needed(): ReadonlySet<string> {
    const { tasks } = this.#options;
    const live = tasks.listLive().map(({ id }) => id);
    const before = (id: string) => {
      const basis = tasks.resolve(id)?.shape?.basis;
      return [
        ...tasks.graph.blockers(id),
        ...tasks.graph.discoveredOrigins(id),
        ...[(basis && tasks.resolve(basis)) || []].flat(),
      ].map((task) => task.id);
    };
    return new Set([...walkTasks(live, before)].map(({ id }) => id));
  }

  async #clear(taskId: string): Promise<void> {
    const { crewmatesDir, tasks, deleteInBackground } = this.#options;
    const folder = join(crewmatesDir, pathSegment(taskId));
    await refuseMounts(folder);
    const removed: string[] = [];
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (KEPT_TASK_PARTS.has(entry.name)) continue;
      if (entry.isDirectory()) {
        // A copy of a working copy names its repository, which must not be asked to forget anything.
        await rm(join(path, '.git'), { recursive: true, force: true });
        deleteInBackground(path);
      } else {
        await rm(path, { force: true });
      }
      removed.push(entry.name);
    }
    if (removed.length === 0) return;
    const text = `removed files that nothing needs any more: ${removed.toSorted().join(', ')}`;
    tasks.note(taskId, text, { news: false });
  }
}
