import type { Card } from '../../../../shared/cards/card.ts';
import { newestAnswer } from '../../../../shared/common/newestAnswer.ts';
import type { SteerwrightApi } from '../../../../shared/pageApi.ts';
import { ignored } from '../../common/ignored.ts';
import { withFields } from '../../common/withFields.ts';
import { withoutLeftCards } from '../cards/cardSliceActions.ts';
import { changesOff } from '../home/place.ts';
import type { Slice } from '../slice.ts';
import { projectHold } from './projectHold.ts';
import {
  type CardHold,
  EMPTY_STACK,
  isSightingOf,
  nextNewEntry,
  reconcileStack,
  type SeenIntent,
  type StackFields,
  visibleCards,
  withPaged,
  withShown,
} from './stack.ts';
import { typingInShownCard } from './typingInShownCard.ts';

export interface StackSlice extends StackFields {
  /** A new value asks the stage to put the focus on the shown entry. */
  readonly focusRequest: number;
  readonly askForFocus: () => void;

  /** Takes the home's whole stack; with "window", the window's own cards once more. */
  readonly applyCards: (cards: readonly Card[], origin?: 'window') => void;
  /** Reads the whole stack, and answers whether it could be read. An answer that a push has overtaken is dropped. */
  readonly readCards: () => Promise<boolean>;
  readonly nextCard: () => void;
  readonly prevCard: () => void;
  readonly showNewCard: () => void;
  /** Answers whether the card is there to be shown. One that the project focus holds back is let through. */
  readonly focusCard: (cardId: string) => boolean;
  /** The person has looked at a card as it is drawn. */
  readonly seeUpdate: (drawn: Card) => SeenIntent | undefined;
  /** Asks the project focus anew which cards it holds back. */
  readonly applyHold: () => void;
  /** Brings back a card that was put aside, and shows it. */
  readonly bringBackCard: (cardId: string) => Promise<void>;
  readonly bringBackEveryCard: () => Promise<void>;
  /** Whether something new has come since this was last asked. */
  readonly takeCharacterNotice: () => boolean;
}

export interface StackApi {
  readonly cards: Pick<SteerwrightApi['cards'], 'list' | 'minimize' | 'seenUpdate'>;
}

export const stackSlice: Slice<StackSlice, StackApi> = ({ set, get, api }) => {
  const newest = newestAnswer();
  let notice = false;

  const reconciled = (cards: readonly Card[], hold: CardHold): StackFields => {
    const { stack, news } = reconcileStack(get(), cards, hold, !typingInShownCard());
    notice ||= news;
    return stack;
  };
  const takeSnapshot = (cards: readonly Card[]) => {
    const state = get();
    set(
      withFields(state, {
        ...reconciled(cards, projectHold(state, cards)),
        ...withoutLeftCards(state, cards),
        seenIntents: state.seenIntents.filter((intent) => isAwaited(intent, cards)),
      }),
    );
  };

  /** Shows a card that the project focus holds back, for as long as that focus stands. */
  const letThrough = (cardId: string) => {
    const state = get();
    if (!state.heldBackCardIds.includes(cardId)) return;
    const now = projectHold(state, state.cards);
    const letThroughCardIds = [...now.letThroughCardIds, cardId];
    const hold = projectHold({ ...state, ...now, letThroughCardIds }, state.cards);
    set(reconcileStack(state, state.cards, hold, false).stack);
  };

  return {
    ...EMPTY_STACK,
    focusRequest: 0,
    askForFocus: () => set(({ focusRequest }) => ({ focusRequest: focusRequest + 1 })),

    applyCards(cards, origin) {
      if (origin === 'window') {
        set(reconciled(cards, get()));
        return;
      }
      newest.overtake();
      takeSnapshot(cards);
    },
    async readCards() {
      const counts = newest.begin();
      const cards = await api.cards.list().catch(() => null);
      if (cards && counts()) takeSnapshot(cards);
      return cards !== null;
    },
    nextCard: () => set((state) => withPaged(state, 1)),
    prevCard: () => set((state) => withPaged(state, -1)),
    showNewCard: () =>
      set((state) => {
        const next = nextNewEntry(state);
        return next ? withShown(state, next.id) : state;
      }),
    focusCard(cardId) {
      letThrough(cardId);
      const state = get();
      if (!visibleCards(state.cards, state.heldBackCardIds).some(({ id }) => id === cardId)) return false;
      set({ ...withShown(state, cardId), focusRequest: state.focusRequest + 1 });
      return true;
    },
    seeUpdate({ id, currentUpdateId }) {
      const { cards, seenIntents, thisMac, applyCards } = get();
      const card = cards.find((each) => each.id === id);
      if (!card?.currentUpdateId || card.currentUpdateId !== currentUpdateId) return undefined;
      if (card.currentUpdateSeen || !card.lifecycleId || changesOff(thisMac)) return undefined;
      const intent = {
        kind: 'seen',
        card: id,
        lifecycle: card.lifecycleId,
        update: currentUpdateId,
      } as const;
      set({ seenIntents: [...seenIntents, intent] });
      applyCards(cards, 'window');
      api.cards.seenUpdate(intent.card, intent.lifecycle, intent.update).catch(ignored);
      return intent;
    },
    applyHold() {
      const state = get();
      if (!state.cardsSeeded) return;
      const hold = projectHold(state, state.cards);
      const { heldBackCardIds, letThroughCardIds } = hold;
      if (withFields(state, { heldBackCardIds, letThroughCardIds }) === state) return;
      set(reconciled(state.cards, hold));
    },
    async bringBackCard(cardId) {
      if (changesOff(get().thisMac)) return;
      await api.cards.minimize(cardId, false).catch(ignored);
      get().focusCard(cardId);
    },
    async bringBackEveryCard() {
      const { cards, thisMac, readCards } = get();
      const aside = cards.filter(({ minimized }) => minimized);
      if (aside.length === 0 || changesOff(thisMac)) return;
      await Promise.allSettled(aside.map(({ id }) => api.cards.minimize(id, false)));
      await readCards();
    },
    takeCharacterNotice() {
      const raised = notice;
      notice = false;
      return raised;
    },
  };
};

/** Whether the home has yet to say that it knows of a sighting. */
function isAwaited(intent: SeenIntent, cards: readonly Card[]): boolean {
  return cards.some((card) => !card.currentUpdateSeen && isSightingOf(intent, card));
}
