import type { Card } from '../../../shared/cards/card.ts';
import { onResync } from '../state/home/resyncReads.ts';
import type { ShellState, ShellStore } from '../state/shellStore.ts';

/** Calls the listener whenever the home's record of the conversation may have changed, until its end is called. */
export function followRounds(store: ShellStore, listener: () => void): () => void {
  const ends = [
    onResync(listener),
    store.subscribe((state, before) => {
      if (hasNewRounds(state, before)) listener();
    }),
  ];
  return () => {
    for (const end of ends) end();
  };
}

function hasNewRounds(state: ShellState, before: ShellState): boolean {
  return (
    state.lastTurnSeq !== before.lastTurnSeq ||
    (before.steerwrightBusy && !state.steerwrightBusy) ||
    (state.cards !== before.cards && before.cards.some((card) => isActedOn(card, state.cards)))
  );
}

/** Whether a card has gone, or been written under. */
function isActedOn({ id, sentBackAt }: Card, cards: readonly Card[]): boolean {
  const now = cards.find((card) => card.id === id);
  return !now || now.sentBackAt !== sentBackAt;
}
