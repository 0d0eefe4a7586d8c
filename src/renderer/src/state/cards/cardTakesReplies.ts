import type { Card } from '../../../../shared/cards/card.ts';

/** Whether a reply can be written under a card. */
export function cardTakesReplies({ author, answeredBy, replies }: Card): boolean {
  return replies !== false && (author !== 'host' || answeredBy !== undefined);
}
