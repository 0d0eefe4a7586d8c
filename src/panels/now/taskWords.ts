/*
 * Supplies the panel's words as functions: one for each group, and at most one word for a row,
 * chosen by the first check in wordOf that applies.
 */
import {
  NOW_GROUPS,
  nowPanelEarlier,
  nowPanelPinned,
  nowPanelWordBatch,
  nowPanelWordBlocked,
  nowPanelWordChecks,
  nowPanelWordHeld,
  nowPanelWordIdle,
  nowPanelWordInterrupted,
  nowPanelWordJob,
  taskStatusOf,
} from '@ambrovex/contracts';
import { isClosed, type PanelTaskRow } from './taskBoard.ts';
import type { TaskGroup } from './taskRows.ts';

/**
 * The Record type demands an entry for each TaskGroup, so a group added to GROUPS without words
 * fails to compile.
 */
export const GROUP_WORDS: Readonly<Record<TaskGroup, () => string>> = {
  ...NOW_GROUPS,
  pinned: nowPanelPinned,
  earlier: nowPanelEarlier,
};

const WAIT_WORDS = {
  batch: nowPanelWordBatch,
  checks: nowPanelWordChecks,
  job: nowPanelWordJob,
} as const;

/** The one short word of a row, where its group doesn't say it all. */
export function wordOf(task: PanelTaskRow): string | undefined {
  if (isClosed(task) || task.waitingCardId !== null) return undefined;
  const { mark, wait } = taskStatusOf(task);
  if (wait) return WAIT_WORDS[wait]();
  if (mark === 'interrupted') return nowPanelWordInterrupted();
  if (mark === 'idle') return nowPanelWordIdle();
  if (task.status !== 'open') return undefined;
  // Reached only by open tasks without a wait or one of the marks above; a task both blocked and
  // held reads as blocked.
  if (task.flags.blocked) return nowPanelWordBlocked();
  return task.flags.held ? nowPanelWordHeld() : undefined;
}
