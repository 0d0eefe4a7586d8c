import { type CardAction, mergeEffectOf, settleEffectOf } from '../../../shared/cards/actions.ts';
import type { Card } from '../../../shared/cards/card.ts';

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
