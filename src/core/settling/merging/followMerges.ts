import { mergeEffectOf } from '../../../shared/cards/actions.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { SessionClock } from '../../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../../clock/ticker.ts';
import type { Listeners } from '../../common/listeners.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { TaskChange } from '../../tasks/taskWriter.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import { OwnMerges } from './ownMerges.ts';

export interface MergesFollow {
  readonly crewTurnEnds: Pick<Listeners<[taskId: string]>, 'subscribe'>;
  readonly ticker: Pick<SessionClock, 'register'>;
  readonly closing: AsyncDisposableStack;
}

/** Runs approved merges from now on whenever what they wait on may have ended, and what the last run left at once. */
export function followMerges(
  settling: SettleServiceHost,
  { crewTurnEnds, ticker, closing }: MergesFollow,
): void {
  const { tasks, kept, approvals, cards } = settling;
  const own = new OwnMerges(settling);
  let isClosing = false;
  const look = async (taskId: string) => {
    if (isClosing) return;
    try {
      await kept.runMergeAuthorization(taskId);
      await own.consider(taskId);
    } catch (error) {
      if (!isClosing) console.error('[settle] a kept merge approval could not run:', error);
    }
  };
  const offersMerge = (id: string) => cards.about(id).some(({ actions }) => actions.some(mergeEffectOf));
  const hear = ({ taskIds, events }: TaskChange) => {
    for (const { taskId, kind, actor } of events) {
      // Work that goes back to the backlog keeps what was approved of it.
      if (kind !== 'interrupted' || actor !== 'captain' || tasks.get(taskId)?.backlogSince) continue;
      approvals.revokeMergeAuthorization(taskId, 'the captain interrupted it');
    }
    for (const id of withHeld(tasks, taskIds)) {
      const isDue = kept.isDue(id);
      const offers = offersMerge(id);
      // Behind the write that told of it.
      if (isDue || offers) queueMicrotask(() => void (isDue ? look(id) : considered(id)));
    }
  };
  const considered = (taskId: string) =>
    own
      .consider(taskId)
      .catch((error: unknown) => console.error("[settle] the app's own merge failed:", error));
  closing.defer(tasks.onChange(hear));
  closing.defer(crewTurnEnds.subscribe((taskId) => void look(taskId)));
  const pass = (now: number) => {
    kept.runDue(now);
    // A project's settings may have changed, which no task tells of.
    for (const { id } of tasks.listActive()) if (offersMerge(id)) void considered(id);
  };
  closing.defer(ticker.register('kept-merges', TICK_PERIOD_MS, pass));
  closing.defer(() => {
    isClosing = true;
  });
  for (const task of tasks.listLive()) {
    if (task.delivery?.mergeOrder) retireOldClick(settling, task);
    if (task.delivery?.mergeAuthorization || offersMerge(task.id)) void look(task.id);
  }
}

/** The tasks that changed, with those whose merges they may hold: what waits for them, and what they are parts of. */
function withHeld(tasks: TaskService, taskIds: readonly string[]): ReadonlySet<string> {
  const held = taskIds.flatMap((id) => [
    ...tasks.graph.liveWaiters(id).map((waiter) => waiter.id),
    ...[tasks.get(id)?.parentId ?? []].flat(),
  ]);
  return new Set([...taskIds, ...held]);
}

/** A click that an earlier version kept names no version, so nothing can be merged on it. */
function retireOldClick({ tasks, settles, tell }: SettleServiceHost, { id, title }: TaskRecord): void {
  const text =
    `The kept merge click for "${title}" was made before this version and names no approved version, so it could not be ` +
    'carried forward. Its crewmate puts up its merge card again once the checks pass.';
  tasks.atomic(() => {
    tasks.delivery.recordPermissionRecords(id, { mergeOrder: undefined });
    tasks.note(id, text, { news: true });
  });
  tell(text, id);
  settles.wakeOnSettle(id, 'merge-pr (kept before this version)', { ok: false, text });
}
