import { type CardAction, mergeEffectOf, settleEffectOf } from '../../../shared/cards/actions.ts';
import type { Card } from '../../../shared/cards/card.ts';
import { INTEGRATION_CARD, READER_CARD } from '../../../shared/cards/ids.ts';

/**
 * The card on which an agent still asks the captain something, other than to merge where `merges` leaves that out. What a
 * reader of strangers' words proposes and would send, and any call of an integration, stands on a card of the app's, and
 * would be lost with its task.
 */
export function askingCard(
  cards: readonly Card[],
  { merges = false }: { readonly merges?: boolean } = {},
): Card | undefined {
  const putsIn = (action: CardAction) => mergeEffectOf(action) ?? settleEffectOf(action)?.mode === 'land';
  const asks = (action: CardAction) => !action.declines && !(merges && putsIn(action));
  // The app's other cards ask for what a settle makes needless.
  const isAgents = ({ id, author }: Card) =>
    author !== 'host' || id.startsWith(READER_CARD) || id.startsWith(INTEGRATION_CARD);
  return cards.find((card) => isAgents(card) && !card.ended && card.actions.some(asks));
}
