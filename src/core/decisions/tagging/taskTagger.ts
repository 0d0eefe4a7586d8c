import { z } from 'zod';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { Setting } from '../../storage/settings/setting.ts';
import type { SettingsStore } from '../../storage/settings/settingsStore.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { Decisions } from '../decision.ts';
import { askForTags, type TagQuestionHost } from './tagQuestion.ts';

/** How long a task waits that no model had an answer for. */
export const TAG_RETRY_MS = 3_600_000;

/** Up to when no task waits for a judgment any more; nothing while the use is off. */
const SINCE: Setting<number | null> = { key: 'tagged-since', schema: z.number().nullable(), fallback: null };

export interface TaskTaggerOptions extends TagQuestionHost {
  readonly decisions: Pick<Decisions, 'decide' | 'allowsUse'>;
  readonly tasks: TagQuestionHost['tasks'] & Pick<TaskService, 'tags'>;
  readonly settings: Pick<SettingsStore, 'get' | 'set'>;
  readonly now: () => number;
}

/** Tags each new task of a project that has tags, as long as the captain wants that. Only one task is asked about at a time. */
export class TaskTagger {
  readonly #options: TaskTaggerOptions;
  /** When a task's request got no answer. */
  readonly #failed = new Map<string, number>();
  #asking: AbortController | undefined;
  #running: Promise<void> = Promise.resolve();
  #isRunning = false;
  /** Something was filed since the last look. */
  #woken = false;
  #stopped = false;

  constructor(options: TaskTaggerOptions) {
    this.#options = options;
  }

  /** Asks about the tasks that were filed meanwhile. */
  wake(): void {
    const { decisions, settings, now } = this.#options;
    if (this.#stopped) return;
    if (!decisions.allowsUse('tags')) {
      this.#asking?.abort();
      if (settings.get(SINCE) !== null) settings.set(SINCE, null);
      return;
    }
    // What was filed while nobody wanted tags is never asked about.
    if (settings.get(SINCE) === null) settings.set(SINCE, now());
    this.#woken = true;
    if (this.#isRunning) return;
    this.#isRunning = true;
    this.#running = this.#run();
  }

  /** Asks again about tasks whose request got no answer, once they waited long enough. */
  retry(): void {
    const due = this.#options.now() - TAG_RETRY_MS;
    for (const [taskId, at] of this.#failed) if (at <= due) this.#failed.delete(taskId);
    this.wake();
  }

  /** Settles when no request is out. */
  async idle(): Promise<void> {
    await this.#running;
  }

  async stop(): Promise<void> {
    this.#stopped = true;
    this.#asking?.abort();
    await this.#running;
  }

  /** A write that fails ends only this look: the next wake begins another. */
  async #run(): Promise<void> {
    try {
      while (this.#woken) {
        this.#woken = false;
        const task = this.#nextOwed();
        if (task === undefined) this.#moveMark();
        else await this.#judge(task);
        this.#woken ||= task !== undefined && !this.#stopped;
      }
    } catch (error) {
      console.error('[decisions] New tasks could not be tagged:', error);
    } finally {
      this.#isRunning = false;
    }
  }

  #nextOwed(): TaskRecord | undefined {
    return this.#owed()
      .filter((id) => !this.#failed.has(id))
      .map((id) => this.#options.tasks.get(id))
      .find((one) => one !== undefined);
  }

  async #judge(task: TaskRecord): Promise<void> {
    const { decisions, tasks, now } = this.#options;
    this.#asking = new AbortController();
    const { signal } = this.#asking;
    const judgments = await askForTags(task, this.#options, signal);
    this.#asking = undefined;
    if (signal.aborted || !decisions.allowsUse('tags')) return;
    const current = tasks.get(task.id);
    // An answer about other words says nothing: the task is asked about again.
    if (current?.title !== task.title || current.projectId !== task.projectId) return;
    const kept = judgments && tasks.tags.judge(task.id, judgments).kept;
    if (!kept) this.#failed.set(task.id, now());
  }

  #owed(): readonly string[] {
    const { tasks, settings, decisions } = this.#options;
    const since = decisions.allowsUse('tags') ? settings.get(SINCE) : null;
    return since === null ? [] : tasks.tags.unjudgedSince(since);
  }

  /**
   * Up to the oldest task that is still owed an answer, or a restart would forget it. Without one, up to the newest task
   * there is: those of projects without tags are no new tasks any more once somebody adds tags there.
   */
  #moveMark(): void {
    const { tasks, settings } = this.#options;
    const since = settings.get(SINCE);
    const [owed] = this.#owed();
    const at = owed === undefined ? tasks.tags.lastFiledAt() : tasks.get(owed)?.createdAt;
    if (since !== null && at !== undefined && at - 1 > since) settings.set(SINCE, at - 1);
  }
}
