/*
 * Builds the small answers and conversions that the settling code shares: the basic refusal, the
 * two common ones made from it, and the translation of a settle's ask into a merge's.
 */
import {
  type MergeActor,
  type TaskActor,
  type TaskRecord,
  taskHandle,
} from '../../../shared/records/task.ts';
import type { SettleAsk, SettleMode, SettleOutcome } from '../settlingCore.ts';
import type { MergeAsk } from '../verdict/gatherMergeFacts.ts';

/** Whose close a merge's actor makes: what the app merges by itself, the host closes. */
export function closeActor(actor: MergeActor): TaskActor {
  return actor === 'app' ? 'host' : actor;
}

/**
 * `ok` and `text` can't be passed in `more`, so a refusal is never turned into a success by its
 * extras.
 */
export function refused(text: string, more: Omit<SettleOutcome, 'ok' | 'text'> = {}): SettleOutcome {
  return { ok: false, text, ...more };
}

export function closedRefusal(task: TaskRecord): SettleOutcome {
  return refused(`${taskHandle(task)} is closed already.`);
}

/**
 * `contention` sets this apart from refusals that rest on the task itself.
 */
export function heldBySettle(task: TaskRecord, what: string): SettleOutcome {
  return refused(`Cannot ${what} ${taskHandle(task)}: another settle of it is already in progress.`, {
    contention: true,
    plain: 'it is being settled already',
  });
}

/** A settle as a merge that somebody asks for. */
export function mergeAskOf(
  mode: Exclude<SettleMode, 'discard'>,
  { actor: by = 'steerwright', head: agreed, proceedWithOpen, after }: SettleAsk,
): MergeAsk {
  // Going on with the task afterwards leaves its parts open just as an explicit leave does.
  const leavesParts = proceedWithOpen || after === 'continue';
  return { road: mode === 'land' ? 'folder' : 'host', by, agreed, leavesParts };
}
