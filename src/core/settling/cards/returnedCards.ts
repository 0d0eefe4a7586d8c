import { mergeEffectOf } from '../../../shared/cards/actions.ts';
import type { Card } from '../../../shared/cards/card.ts';
import { said, saidMark } from '../../../shared/i18n/said.ts';
import { standingAuthorization } from '../../../shared/records/mergeApproval.ts';
import { isClosedTask } from '../../../shared/records/task.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { SettleOutcome } from '../settlingCore.ts';

type Host = Pick<SettleServiceHost, 'cards' | 'tasks'>;

/** The line at the head of a card that came back. */
const ENDED = /^<p [\w-]+="[^"]*cardMergeEnded[^"]*">[^<]*<\/p>/;

/**
 * Puts a card up again whose merge the captain clicked and which came to nothing, with the reason at its head: what becomes
 * of the change is theirs to decide once more.
 */
export function returnCard({ cards, tasks }: Host, cardId: string, reason: string): void {
  const card = cards.has(cardId) ? undefined : cards.stored(cardId);
  const task = tasks.get(card?.taskId ?? '');
  if (card === undefined || task === undefined || isClosedTask(task)) return;
  // Its crewmate may have put up another one since.
  const isReplaced = cards.about(task.id).some((other) => !other.ended && offers(other, card));
  if (isReplaced) return;
  const line = saidMark(said('cardMergeEnded', { reason }), 'p');
  cards.showNow({ ...card, body: line + card.body.replace(ENDED, '') });
}

/** The same after a settle that the captain's click asked for; an approval that waits needs no second click. */
export function returnRefused(host: Host, cardId: string, { ok, plain, text }: SettleOutcome): void {
  const { taskId = '' } = host.cards.stored(cardId) ?? {};
  if (ok || standingAuthorization(host.tasks.get(taskId)?.delivery)) return;
  returnCard(host, cardId, plain ?? text);
}

function offers(other: Pick<Card, 'actions' | 'author'>, { actions, author }: Card): boolean {
  const merged = (card: Pick<Card, 'actions'>) => card.actions.map(mergeEffectOf).find(Boolean);
  const [theirs, own] = [merged(other), merged({ actions })];
  return other.author === author && theirs !== undefined && theirs.review === own?.review;
}
