/*
 * Reads a card's data out of the view state, undefined while state or card is missing, and sends
 * places to `card.keep`, dropping the answer.
 */
import type { ShownPanelCard } from '../../../../shared/panels/contract.ts';
import type { FrameBridge } from '../frameBridge.ts';

/** What a card's view is pushed, or nothing yet. */
type CardState = { readonly card?: ShownPanelCard | undefined } | undefined;

export function cardData(state: CardState) {
  return state?.card?.data;
}

export function frameKeep(bridge: Pick<FrameBridge, 'action'>): (place: unknown) => Promise<void> {
  return async (place) => void (await bridge.action('card.keep', place));
}
