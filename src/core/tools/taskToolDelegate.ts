import type { CostLimit } from '../../shared/records/costLimit.ts';
import type { StartPolicy } from '../../shared/records/task.ts';
import type { Delivery, Rigor } from '../../shared/records/workShape.ts';
import type { FiledWork } from './filing.ts';
import type { TaskQuery, TaskQueryResult } from './tasksQuery.ts';

/** Work that is filed and not started. */
export interface PlannedWork extends FiledWork {
  readonly parent?: string;
  readonly startPolicy?: StartPolicy;
  readonly priority?: number;
}

/** The fields of a task that an edit gives. A null follows the project or the settings again. */
export interface TaskFieldEdits {
  readonly title?: string;
  readonly goal?: string;
  /** Empty for none. */
  readonly parent?: string;
  readonly project?: string;
  readonly startPolicy?: StartPolicy;
  readonly blockedBy?: readonly string[];
  readonly priority?: number;
  readonly reasoning?: string | null;
  readonly crewSpeed?: string | null;
  readonly policies?: {
    readonly autonomy?: boolean | null;
    readonly rigor?: Rigor | null;
    readonly delivery?: Delivery | null;
  };
  /** How many tasks a program may file. */
  readonly programBound?: number;
  /** What it may cost, with everything that it belongs to, before the captain is asked. */
  readonly costLimit?: CostLimit;
  /** A computer's id, or "this-mac". */
  readonly runsOn?: string | null;
  readonly verdict?: string;
  /** Null for none. */
  readonly resultSchema?: Readonly<Record<string, unknown>> | null;
  /** Empty for none. */
  readonly branchFrom?: string;
  /** Empty for none. */
  readonly branch?: string;
}

export interface HoldAsk {
  /** An ISO time. */
  readonly until: string;
  readonly reason: string;
  /** What ends the hold sooner. */
  readonly onEvent?: {
    readonly integration: string;
    readonly event: string;
    readonly filter?: { readonly task?: string };
  };
}

/** The captain's word that passes holds on a task. */
export interface OverrideAsk {
  readonly holds: readonly string[];
  readonly until: 'task' | 'version';
  /** Where their words stand; without it, in the running turn. */
  readonly from?: string;
  /** The project direction that it rests on, at the revision that was read. */
  readonly direction?: { readonly id: string; readonly revision: number };
}

type Words = Promise<string>;

/**
 * What the steerwright's task tools reach, each told the call that it runs for. Tasks go by their key or id. A refusal is
 * words like any answer.
 */
export interface TaskToolDelegate<Call> {
  readonly plan?: (work: PlannedWork, call: Call) => Promise<{ readonly id: string; readonly key: string }>;
  readonly update?: (
    task: string,
    edits: TaskFieldEdits,
    call: Call,
  ) => Promise<{ readonly ok: boolean; readonly text: string }>;
  readonly drop?: (
    task: string,
    drop: { readonly reason: string; readonly confirm?: boolean; readonly carriedBy?: string },
    call: Call,
  ) => Words;
  readonly withdrawMerge?: (task: string, call: Call) => Words;
  /** Takes back what the steerwright asked the task's crewmate and has no answer to. */
  readonly withdrawQuestion?: (task: string, call: Call) => Words;
  /** The captain wants unstarted work left alone. */
  readonly captainStop?: (task: string, call: Call) => Words;
  readonly pin?: (task: string, pinned: boolean, call: Call) => Words;
  readonly override?: (task: string, override: OverrideAsk, call: Call) => Words;
  readonly withdrawOverride?: (task: string, call: Call) => Words;
  readonly withdrawAllowance?: (task: string, cardId: string, call: Call) => Words;
  /** Null lifts the hold. */
  readonly hold?: (task: string, hold: HoldAsk | null, call: Call) => Words;
  readonly link?: (link: TaskLinkAsk, call: Call) => Words;
  readonly query?: (query: TaskQuery, call: Call) => Promise<TaskQueryResult>;
  readonly startAgain?: (task: string, call: Call) => Words;
  readonly startNow?: (task: string, call: Call) => Words;
}

export interface TaskLinkAsk {
  readonly from: string;
  readonly to: string;
  readonly type: 'blocks' | 'related';
  readonly remove?: boolean;
}
