import { mergeEffectOf } from '../../../shared/cards/actions.ts';
import { overridePasses } from '../../../shared/records/holdOverride.ts';
import { standingAuthorization } from '../../../shared/records/mergeApproval.ts';
import { type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';

type Host = Pick<SettleServiceHost, 'approvals' | 'cards' | 'tasks'>;

/**
 * Takes the captain's recorded words, where they pass asking first, as their yes to what the task's merge card offers, and
 * the card down with it. Answers why not where the card shows another version than the change has.
 */
export function approveByWords(
  { approvals, cards, tasks }: Host,
  task: TaskRecord,
  goesOn: boolean,
): string | undefined {
  const { id: taskId, delivery } = task;
  const head = delivery?.headSha;
  if (standingAuthorization(delivery) || tasks.policiesOf(task).autonomy.value) return undefined;
  if (!overridePasses(delivery, 'asks-first', head)) return undefined;
  const card = cards
    .about(taskId)
    .find(({ author, ended, actions }) => author === 'crewmate' && !ended && actions.some(mergeEffectOf));
  if (card === undefined) return undefined;
  const action = card.actions.find(mergeEffectOf)?.id ?? '';
  const approval = approvals.fromCard(card, action, { issuer: 'captain', fromWords: true });
  if (typeof approval === 'string') return approval;
  if (approval.approvedHead !== head) {
    const shown = approval.approvedHead.slice(0, 7);
    return `Cannot merge ${taskHandle(task)}: its merge card shows ${shown}, and the change is at ${head?.slice(0, 7)} by now. Its crewmate shows the card again at that version.`;
  }
  approvals.take(taskId, { ...approval, ...(goesOn && { continues: true }) });
  cards.hostCards.withdrawHostCard(card.id, "the captain's recorded words approved its merge");
  return undefined;
}
