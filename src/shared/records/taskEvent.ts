import type { TaskActor } from './task.ts';

/** Every kind of line that the app writes on a task's timeline. Older lines may carry others. */
export const TASK_EVENT_KINDS = [
  'created',
  'status',
  'note',
  'progress',
  'moved',
  'linked',
  'unlinked',
  'dispatched',
  'briefed',
  'ask',
  'steered',
  'interrupted',
  'report',
  'turn_failed',
  'decided',
  'escalated',
  'card_raised',
  'card_resolved',
  'replied',
  'pr_opened',
  'ci',
  'merged',
  'compacted',
] as const;
export type TaskEventKind = (typeof TASK_EVENT_KINDS)[number];

/** Marks what the captain did in a task's Crewmate tab. */
export const CREWMATE_TAB_VIA = 'crewmate-tab';

export type TaskEventData = Readonly<Record<string, unknown>>;

/** One line of a task's timeline. */
export interface TaskEvent {
  /** Rises in the order of writing. */
  readonly id: number;
  readonly taskId: string;
  readonly at: number;
  readonly actor: TaskActor;
  readonly kind: string;
  readonly text: string;
  /** The card, message or other thing that it is about. */
  readonly ref: string | null;
  readonly data: TaskEventData | null;
  /** Activity shows it too. */
  readonly feed: boolean;
  /** The captain's own words, apart from what the app put around them. */
  readonly captainText?: string | undefined;
}

/**
 * How the task that an event belongs to stands to another one that reads it: a "part" of it, a "blocker" that it
 * waits for, a "waiter" for it, and so on.
 */
export const TASK_RELATIONS = [
  'part',
  'blocker',
  'waiter',
  'follow-up',
  'origin',
  'replacement',
  'replaced',
  'related',
] as const;
export type TaskRelation = (typeof TASK_RELATIONS)[number];

/** A task that reads another's event, and the task through which the two are joined. */
export interface TaskConcern {
  readonly taskId: string;
  readonly relation: TaskRelation;
  readonly viaTaskId: string;
}

/** An event of another task, as the one it concerns reads it. */
export interface ConcernedEvent extends TaskEvent {
  readonly relation: TaskRelation;
  readonly viaTaskId: string;
}
