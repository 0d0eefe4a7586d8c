import type { TaskActor } from './task.ts';

/**
 * "blocks" runs from the blocker to the waiter, "discovered-from" from the follow-up to where it was found,
 * "replaced-by" from the old task to the new one. Neither end of "related" waits.
 */
export const TASK_LINK_TYPES = ['blocks', 'discovered-from', 'replaced-by', 'related'] as const;
export type TaskLinkType = (typeof TASK_LINK_TYPES)[number];

export interface TaskLink {
  readonly fromId: string;
  readonly toId: string;
  readonly type: TaskLinkType;
  readonly actor: TaskActor;
  readonly createdAt: number;
  /** The wait also holds the waiter's merge and its close as done, not only its start. */
  readonly holdsMerge: boolean;
}
