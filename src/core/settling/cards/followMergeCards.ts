/*
 * Subscribes the merge card parts to task changes and to the ends of crew turns, and looks once at
 * each active task on start. Both looks go through one runner, which logs a failure instead of
 * passing it on, so one task can't stop the others.
 */
import type { Listeners } from '../../common/listeners.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { MergeCardParts } from './createMergeCards.ts';

export interface MergeCardsFollow {
  readonly crewTurnEnds: Pick<Listeners<[taskId: string]>, 'subscribe'>;
  readonly closing: AsyncDisposableStack;
}

/** Has merge cards follow their changes from now on. */
export function followMergeCards(
  { cards, tasks }: Pick<SettleServiceHost, 'cards' | 'tasks'>,
  { held, reworked, notes }: MergeCardParts,
  { crewTurnEnds, closing }: MergeCardsFollow,
): void {
  let isClosing = false;
  const run = async (taskId: string, look: (taskId: string) => Promise<void>) => {
    // Looks that were queued before closing began are dropped here.
    if (isClosing) return;
    try {
      await look(taskId);
    } catch (error) {
      if (!isClosing)
        console.error(`[settle] the merge card of task ${taskId} could not follow its change:`, error);
    }
  };
  // The order counts: a card that is taken down for more care is gone before the comparison with
  // the change looks for one.
  const looked = async (taskId: string) => {
    notes.look(taskId);
    await held.careChanged(taskId);
    await held.look(taskId);
  };
  const turnEnded = (taskId: string) => reworked.turnEnded(taskId);
  closing.defer(
    tasks.onChange(({ taskIds }) => {
      // A card lists the tasks that came up during its work.
      const origins = taskIds.flatMap((taskId) => tasks.graph.discoveredOrigins(taskId));
      if (origins.length > 0) cards.refreshSettleFacts(origins.map(({ id }) => id));
      // Behind the write that told of it.
      queueMicrotask(() => taskIds.forEach((taskId) => void run(taskId, looked)));
    }),
  );
  closing.defer(crewTurnEnds.subscribe((taskId) => void run(taskId, turnEnded)));
  // Deferred last and so run first, as the stack disposes in reverse: the flag is up before the
  // subscriptions end.
  closing.defer(() => {
    isClosing = true;
  });
  for (const { id } of tasks.listActive()) {
    void run(id, looked);
    void run(id, turnEnded);
  }
}
