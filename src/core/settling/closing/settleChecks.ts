import { type CardAction, mergeEffectOf, settleEffectOf } from '../../../shared/cards/actions.ts';
import type { Card } from '../../../shared/cards/card.ts';
import { overridePasses } from '../../../shared/records/holdOverride.ts';
import {
  type MergeActor,
  type TaskActor,
  type TaskRecord,
  taskHandle,
} from '../../../shared/records/task.ts';
import type { TaskGraph } from '../../tasks/taskGraph.ts';
import type { SettleAsk, SettleMode, SettleOutcome } from '../settlingCore.ts';

/** Whose close a merge's actor makes: what the app merges by itself, the host closes. */
export function closeActor(actor: MergeActor): TaskActor {
  return actor === 'app' ? 'host' : actor;
}

export function refused(text: string, more: Omit<SettleOutcome, 'ok' | 'text'> = {}): SettleOutcome {
  return { ok: false, text, ...more };
}

export function closedRefusal(task: TaskRecord): SettleOutcome {
  return refused(`${taskHandle(task)} is closed already.`);
}

export function heldBySettle(task: TaskRecord, what: string): SettleOutcome {
  return refused(`Cannot ${what} ${taskHandle(task)}: another settle of it is already in progress.`, {
    contention: true,
    plain: 'it is being settled already',
  });
}

/** The card on which an agent still asks the captain something, other than to merge where `merges` leaves that out. */
export function askingCard(
  cards: readonly Card[],
  { merges = false }: { readonly merges?: boolean } = {},
): Card | undefined {
  const putsIn = (action: CardAction) => mergeEffectOf(action) ?? settleEffectOf(action)?.mode === 'land';
  const asks = (action: CardAction) => !action.declines && !(merges && putsIn(action));
  // The app's own cards ask for what a settle makes needless.
  return cards.find(({ author, actions, ended }) => author !== 'host' && !ended && actions.some(asks));
}

/** Why the task can't be settled like this as its record stands, whoever asks. */
export function recordRefusal(
  graph: Pick<TaskGraph, 'blockerRefusal' | 'partsRefusal'>,
  task: TaskRecord,
  mode: SettleMode,
  { proceedWithOpen = false }: SettleAsk,
): SettleOutcome | undefined {
  const handle = taskHandle(task);
  if (mode !== 'discard' && task.shape?.deliverable === 'answer') {
    return refused(`${handle} delivers an answer, not a change, so there is nothing of it to merge.`);
  }
  const parts = proceedWithOpen && mode !== 'discard' ? undefined : graph.partsRefusal(task);
  if (parts && mode === 'discard') return refused(parts.text, { refusal: parts });
  if (parts && mode === 'land') return refused(`Cannot merge: ${parts.text}`, { refusal: parts });
  if (parts) {
    const args = { task_id: handle, mode, proceed_with_open: true };
    const ways = [{ label: 'Merge it and leave its parts planned', tool: 'settle_task', args }];
    return refused(parts.text, { refusal: { ...parts, ways } });
  }
  const mayGo = mode === 'discard' || overridePasses(task.delivery, 'waits', task.delivery?.headSha);
  const blocked = mayGo ? undefined : graph.blockerRefusal(task.id);
  return blocked && refused(`Cannot merge: ${blocked.text}`, { refusal: blocked });
}
