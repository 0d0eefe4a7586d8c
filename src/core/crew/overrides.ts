/*
 * Checks and records the one override that may stand on a task, and clears it again. Both methods
 * judge by the task record they are handed, not by a fresh read, and write through the delivery
 * service. Refusals come back as an answer with ok set to false, before anything is written.
 */
import { type TaskRecord, taskHandle } from '../../shared/records/task.ts';
import { overrideRefusal } from '../../shared/words/holds.ts';
import { passesOf } from '../../shared/words/overrides.ts';
import type { TaskService } from '../tasks/taskService.ts';

/**
 * Put before a refusal that does not start with it already, so that it is never said twice.
 */
const REFUSED = 'Override refused: nothing was recorded.';

export interface DeclaredOverride {
  /** The captain's own, as the turn carries them. */
  readonly words: string;
  readonly holds: readonly string[];
  readonly until: 'task' | 'version';
}

export interface OverrideAnswer {
  readonly ok: boolean;
  readonly text: string;
}

/** Keeps the captain's word that passes soft holds on a task, for whoever would hold it; one at a time. */
export class CaptainOverrides {
  readonly #tasks: Pick<TaskService, 'delivery'>;
  readonly #now: () => number;

  constructor(tasks: Pick<TaskService, 'delivery'>, now: () => number) {
    this.#tasks = tasks;
    this.#now = now;
  }

  declare({ id, delivery }: TaskRecord, { words, holds, until }: DeclaredOverride): OverrideAnswer {
    const version = delivery?.headSha;
    // The first reason found wins: the holds themselves, then missing words, then a missing
    // version.
    const refusal =
      overrideRefusal(holds) ??
      (words === '' ? 'This turn carries no words of the captain that it could rest on.' : undefined) ??
      (until === 'version' && version === undefined ? 'The task has no version yet.' : undefined);
    if (refusal !== undefined)
      return { ok: false, text: refusal.startsWith(REFUSED) ? refusal : `${REFUSED} ${refusal}` };
    // The head is stored only for an override that lasts for one version; one for the whole task
    // carries none.
    const override = { words, holds, until, at: this.#now(), ...(until === 'version' && { head: version }) };
    this.#tasks.delivery.recordPermissionRecords(id, { override });
    const passes = passesOf({ holds, until });
    return { ok: true, text: `Recorded the captain's override: "${words}" passes ${passes}.` };
  }

  withdraw(task: TaskRecord): OverrideAnswer {
    const handle = taskHandle(task);
    if (!task.delivery?.override) return { ok: false, text: `No override stands on ${handle}.` };
    // Writing undefined is what clears the override.
    this.#tasks.delivery.recordPermissionRecords(task.id, { override: undefined });
    return { ok: true, text: `Took back the captain's override on ${handle}.` };
  }
}
