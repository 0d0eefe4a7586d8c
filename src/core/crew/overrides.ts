import { z } from 'zod';
import { type TaskRecord, taskHandle } from '../../shared/records/task.ts';
import type { TaskService } from '../tasks/taskService.ts';

/** What the captain's words can pass on a task, as people and models read it. */
const SOFT_HOLDS = {
  checks: 'the checks',
  waits: 'the waits',
  'asks-first': 'asking before a merge',
  decisions: 'open decisions',
} as const;

/** What held a merge once and holds nothing now. */
const RETIRED_HOLDS: readonly string[] = ['review', 'live-proof'];
const KEPT_WRITE = 'kept-write';

const REFUSED = 'Override refused: nothing was recorded.';
const KEPT_WRITE_PASSES =
  "Soft hold kept-write: it passes when the captain clicks the button that sends it, or github_write names as its allowance a yes that still stands and covers it: a project direction heard from the captain by its d: id, a card on the task's Already allowed list, or standing for the captain's standing override.";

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
    const refusal =
      refusalOf(holds) ??
      (words === '' ? 'This turn carries no words of the captain that it could rest on.' : undefined) ??
      (until === 'version' && version === undefined ? 'The task has no version yet.' : undefined);
    if (refusal !== undefined) return { ok: false, text: `${REFUSED} ${refusal}` };
    const override = { words, holds, until, at: this.#now(), ...(until === 'version' && { head: version }) };
    this.#tasks.delivery.recordPermissionRecords(id, { override });
    const passes = passesOf({ holds, until });
    return { ok: true, text: `Recorded the captain's override: "${words}" passes ${passes}.` };
  }

  withdraw(task: TaskRecord): OverrideAnswer {
    const handle = taskHandle(task);
    if (!task.delivery?.override) return { ok: false, text: `No override stands on ${handle}.` };
    this.#tasks.delivery.recordPermissionRecords(task.id, { override: undefined });
    return { ok: true, text: `Took back the captain's override on ${handle}.` };
  }
}

const savedOverride = z.object({
  words: z.string(),
  holds: z.array(z.string()),
  until: z.enum(['task', 'version']),
  head: z.string().optional(),
});

/** The captain's word that stands on a task now, and what it lets pass; one for a version ends with that version. */
export function standingOverride({
  delivery,
}: Pick<TaskRecord, 'delivery'>): { readonly passes: string; readonly words: string } | undefined {
  const { data: override } = savedOverride.safeParse(delivery?.override);
  if (override === undefined || (override.until === 'version' && override.head !== delivery?.headSha)) {
    return undefined;
  }
  return { passes: passesOf(override), words: override.words };
}

function passesOf({ holds, until }: Pick<DeclaredOverride, 'holds' | 'until'>): string {
  const passed = holds.map((hold) => new Map<string, string>(Object.entries(SOFT_HOLDS)).get(hold) ?? hold);
  return `${passed.join(' and ')} ${until === 'task' ? 'for the rest of this task' : 'for this version'}`;
}

function refusalOf(holds: readonly string[]): string | undefined {
  if (holds.includes(KEPT_WRITE)) return KEPT_WRITE_PASSES;
  const refusals = holds.flatMap((hold) => {
    if (RETIRED_HOLDS.includes(hold)) {
      return `${hold} is a retired hold: nothing holds on it now, so leave it out.`;
    }
    return Object.hasOwn(SOFT_HOLDS, hold) ? [] : `Nothing holds on "${hold}".`;
  });
  return refusals.length > 0 ? refusals.join(' ') : undefined;
}
