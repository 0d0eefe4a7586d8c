import type { ShownPanelCard } from '../../../../shared/panels/contract.ts';
import type { FrameBridge } from '../frameBridge.ts';

/** What a card's view is pushed, or nothing yet. */
type CardState = { readonly card?: ShownPanelCard | undefined } | undefined;

export function cardData(state: CardState) {
  return state?.card?.data;
}

/** The place that the card's page keeps, or null. */
// Waits for its first caller.
export function cardKept(state: CardState) {
  return state?.card?.kept ?? null;
}

// Waits for its first caller.
export function cardRevision(state: CardState): number {
  return state?.card?.revision ?? 0;
}

export function frameKeep(bridge: Pick<FrameBridge, 'action'>): (place: unknown) => Promise<void> {
  return async (place) => void (await bridge.action('card.keep', place));
}
