import { type AskDeliveryEntry, type AskRecord, JUDGEABLE_DELIVERY } from '../../../shared/records/ask.ts';

export type DeliveryVerdict = 'covered' | 'retry' | 'notice';

/**
 * What a message without an answer comes to: one retry, and then a word to the captain. A nod after a refused card is no
 * answer, nor is one whose turn closed with words that the captain never reads.
 */
export function judgeDelivery(
  state: AskRecord['delivery'],
  entries: readonly AskDeliveryEntry[],
  isHeard: boolean,
): DeliveryVerdict | undefined {
  if (!JUDGEABLE_DELIVERY.includes(state)) return undefined;
  const refusedAt = entries.findIndex(({ outcome }) => outcome === 'refused');
  const isAnswered = entries.some(
    (entry, place) =>
      entry.outcome === 'action' &&
      (entry.kind !== 'reaction' || (isHeard && (refusedAt < 0 || place < refusedAt))),
  );
  if (isAnswered) return 'covered';
  return state === 'retrying' ? 'notice' : 'retry';
}

/** What was done since the message fell due, in place of what was done for it before. */
export function entriesSinceDue({
  deliveryFacts,
}: Pick<AskRecord, 'deliveryFacts'>): readonly AskDeliveryEntry[] {
  const { entries, retryOf } = deliveryFacts;
  return entries.slice(Number(retryOf ?? 0) || 0);
}
