import type { Card } from '../../../../shared/cards/card.ts';
import { CORRECTION_CARD } from '../../../../shared/cards/ids.ts';

/** Whether a reply can be written under a card. Nobody answers the app's own, but the steerwright worded what it offers to keep. */
export function cardTakesReplies({ id, author, answeredBy, replies }: Card): boolean {
  const isAnswered = author !== 'host' || answeredBy !== undefined || id.startsWith(CORRECTION_CARD);
  return replies !== false && isAnswered;
}
