import type { TaskEvent, TaskRelation } from './taskEvent.ts';

/** Who keeps what an entry tells. */
export type TimelineSource = 'task-event' | 'card-observation' | 'card-message' | 'crew-call';

/** What an entry tells: a line of a task's record, what was seen or done with a card, words under one, a crewmate's call. */
export type TimelineContentKind = 'event' | 'observation' | 'message' | 'call';

export interface TimelineContent {
  readonly kind: TimelineContentKind;
  /** What happened, in its source's word: "report", "action". */
  readonly what: string;
  readonly by: string;
  readonly text: string;
  readonly ref: { readonly source: TimelineSource; readonly taskId: string; readonly id: string };
}

export type TimelineLink =
  /** Another task's event, and how that task stands to this one. */
  | { readonly rel: 'concern'; readonly taskId: string; readonly relation: TaskRelation }
  | { readonly rel: 'card'; readonly cardId: string };

export interface TimelineEntry {
  /** The same at every read. */
  readonly id: string;
  /** The ids of other records of the same thing, which have no entry of their own. */
  readonly aliases: readonly string[];
  readonly links: readonly TimelineLink[];
  /** Nothing where its source names no time. */
  readonly at?: number;
  readonly content: TimelineContent;
}

/** One page of a task's timeline. */
export interface TimelineReading {
  readonly entries: readonly TimelineEntry[];
  /** Reads on from here; nothing at the end of what there was when the first page was read. */
  readonly cursor?: string;
}

/** An entry with everything that is kept of it. */
export type TimelineExpansion =
  | { readonly status: 'available'; readonly content: TimelineContent; readonly data: unknown }
  | { readonly status: 'gone' };

export function timelineEventIdentity({ id }: Pick<TaskEvent, 'id'>): string {
  return `task-event:${id}`;
}
