import type { MergeAuthorization } from '../../../shared/records/mergeApproval.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';

/**
 * What an approval that the captain did not click rested on, and that is gone: their words, or the leave to merge from a
 * card that is up. A click of their own rests on nothing else.
 */
export function lostGround(
  { tasks, cards }: Pick<SettleServiceHost, 'cards' | 'tasks'>,
  taskId: string,
  { issuer, fromWords, card, attempt }: MergeAuthorization,
): string | undefined {
  // A merge that has left is read back, whatever it rested on.
  if (attempt) return undefined;
  const task = tasks.graph.mustResolve(taskId);
  if (fromWords && task.delivery?.override === undefined) {
    return 'the words of the captain that it rested on were taken back';
  }
  if (issuer !== 'autonomy') return undefined;
  if (!tasks.policiesOf(task).autonomy.value) return "the task's policies changed, and it asks first now";
  return cards.has(card.id) ? undefined : 'its merge card was taken down';
}
