// Waits for the task record.

import type { TaskRelation } from './taskEvent.ts';

/** One thing that a crewmate did. */
export interface TaskActionLine {
  readonly at: number;
  readonly text: string;
}

/** A minor line of a task's record, folded under a row. */
export interface TaskActivityLine {
  readonly kind: string;
  readonly text: string;
  readonly at: number;
}

export interface OtherTask {
  readonly id: string;
  readonly key: string;
}

/** One row of a task's Activity. */
export interface TaskActivityRow extends TaskActivityLine {
  /** The pull request's page, and the words of the row that name it. */
  readonly change?: { readonly url: string; readonly from: number; readonly to: number };
  /** The minor lines that led to it, the oldest first. */
  readonly folded: readonly TaskActivityLine[];
  /** What the crewmate did on the way to it. */
  readonly actions?: readonly TaskActionLine[];
  /** The other task whose line it is. */
  readonly from?: OtherTask;
}

/** How the other task stands to the one whose Activity is read. */
export type ActivityRelation = Extract<TaskRelation, 'part' | 'blocker' | 'follow-up' | 'replacement'>;
