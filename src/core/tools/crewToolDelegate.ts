import type { ToolRefusal } from './boundTool.ts';
import type { FiledWork } from './filing.ts';

/** When work may start; the first field that is given counts. */
export interface StartAfter {
  /** A task's id or key. */
  readonly afterTask?: string;
  readonly whenQuotaResets?: string;
  readonly at?: number;
}

export interface CommissionInput extends FiledWork {
  readonly startAfter?: StartAfter;
}

/** The version of the builder's work that a review is given. */
export interface ReviewAssigned {
  /** The full commit id. */
  readonly head: string;
  /** Null when it could not be read. */
  readonly uncommitted: boolean | null;
}

export interface CommissionedCrewmate {
  readonly taskId: string;
  readonly crewmate: 'starting' | 'queued';
  readonly review?: ReviewAssigned;
}

/** Where a steer's words went. */
export type SteerWord = 'mid-turn' | 'recorded-sending' | 'recorded-queued' | 'recorded-held' | 'after-files';

export const SETTLE_MODES = ['merge-pr', 'land', 'discard'] as const;
export type SettleMode = (typeof SETTLE_MODES)[number];

export const DONE_REASONS = ['released', 'finished', 'merged', 'answered', 'carried_on'] as const;
export type DoneReason = (typeof DONE_REASONS)[number];

/** What the steerwright's crew tools reach. Each is told the call that it runs for; what it throws is the refusal. */
export interface CrewDelegate<Call> {
  readonly commission?: (input: CommissionInput, call: Call) => Promise<CommissionedCrewmate>;
  readonly steerCrewmate?: (
    taskId: string,
    message: string,
    options: { readonly mode: 'expected' | 'guidance-only'; readonly filesFrom?: string },
    call: Call,
  ) => Promise<SteerWord>;
  /** Says what holds the task's crewmate, and what ends that. */
  readonly heldSteerText?: (taskId: string) => string | undefined;
  /** Only a cancel has a closing sentence. Answers what it leaves for the steerwright to do. */
  readonly interruptCrewmate?: (
    taskId: string,
    stop: { readonly mode: 'interrupt' | 'cancel'; readonly closingSentence?: string },
    call: Call,
  ) => Promise<string | undefined>;
  /** Without a computer it withdraws the move that was asked for. */
  readonly moveTask?: (
    taskId: string,
    computer: string | null,
    options: { readonly keep?: readonly string[]; readonly leaveBehind: boolean },
    call: Call,
  ) => Promise<{ readonly ok: boolean; readonly text: string }>;
  readonly settleTask?: (
    taskId: string,
    settle: {
      readonly mode: SettleMode;
      readonly closingSentence: string;
      readonly confirm: boolean;
      readonly proceedWithOpen: boolean;
    },
    call: Call,
  ) => Promise<{ readonly text: string; readonly refusal?: ToolRefusal }>;
  readonly closeDone?: (
    taskId: string,
    close: {
      readonly why: DoneReason;
      readonly carriedBy?: string;
      readonly closingSentence?: string;
      /** A pull request, such as "#65". */
      readonly deliveredIn?: string;
      /** The ids of messages to the crewmate. */
      readonly dropWaiting?: readonly number[];
    },
    call: Call,
  ) => Promise<{ readonly text: string; readonly refusal?: ToolRefusal }>;
  /** One task's entry, or everybody's. */
  readonly crewStatus?: (taskId: string | undefined, call: Call) => Promise<readonly CrewStatusEntry[]>;
  /** Whether the captain's own words are in the turn. */
  readonly isCaptainTurn?: (call: Call) => boolean;
  /** Whether a stronger model is left for the work that the captain rejected. */
  readonly escalationEligible?: (rejected: string, call: Call) => boolean | Promise<boolean>;
  readonly premiumCanServe?: (call: Call) => boolean | Promise<boolean>;
}

export interface CrewStatusEntry {
  readonly taskId: string;
  /** When things happened: for the app's own views. */
  readonly times?: unknown;
}
