import { said, saidLine } from '../i18n/said.ts';
import type { SaidLine } from '../i18n/saidSchema.ts';
import type { Card, CardEnded } from './card.ts';
import { withoutMergeClosesLine } from './text.ts';

/** What closing a card that the captain had seen adds to its author's tool result. */
export const ENDED_STAYS =
  'The captain had seen it, so it stays on their screen marked ended, with your reason, until they close it.';

/** The one way to leave an ended card, on its button and in its corner. */
export const ENDED_CLOSE: SaidLine = saidLine(said('cardEndedClose'));
export const ENDED_CORNER: SaidLine = saidLine(said('cardEndedClose'));

/** The line that marks a card as ended, with its author's reason. */
export function endedLineWords({ reason }: Pick<CardEnded, 'reason'>): SaidLine {
  return saidLine(reason ? said('cardEndedWithReason', { reason }) : said('cardEnded'));
}

/** A card as the stack draws it once its author has ended it: as the captain last saw it, with one way to leave. */
export function endedView(card: Card, ended: CardEnded): Card {
  const {
    awaiting,
    sentBackAt,
    minimized,
    changes,
    answerDone,
    requiredActions,
    afterMerge,
    currentUpdateId,
    currentUpdateSeen,
    ...kept
  } = card;
  return {
    ...kept,
    body: withoutMergeClosesLine(card.body),
    actions: [],
    corner: ENDED_CORNER,
    noteDone: ENDED_CLOSE,
    seen: true,
    ended,
  };
}
