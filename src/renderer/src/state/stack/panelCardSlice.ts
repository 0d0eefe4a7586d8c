/*
 * Holds the cards that panels raise as entries among the window's own records, each under an id
 * made of its panel and its card id, so two panels can use the same card id. Raising builds the
 * whole entry first, then puts it in front, in place of its earlier self, or behind what is read.
 * Keeping and aiming change one field of an entry that is up. Those fields live in the entry and
 * go when it closes, while the count behind new ids sits beside the store and runs on.
 */
import type { CardWidth } from '../../../../shared/cards/card.ts';
import type { StoreValue } from '../../../../shared/panels/panelStore.ts';
import type { Slice } from '../slice.ts';
import { withEntryChanged, withEntryShown, withoutEntries } from './heldEntries.ts';
import { type HeldEntryOf, type PanelCard, panelCardEntryId } from './heldEntry.ts';
import { isHeldEntry, type StackFields, shownEntry, withRecords } from './stack.ts';

/** The most cards that one panel has up at once. */
export const PANEL_OPEN_CARDS_MAX = 8;

/** A card as a panel raises it. One whose id the panel has up already revises that card. */
export interface RaisedPanelCard extends Pick<PanelCard, 'view' | 'title' | 'data'> {
  readonly id?: string | undefined;
  readonly width?: CardWidth | undefined;
}

export interface PanelCardSlice {
  /** Answers the card's id. One that the captain asked for comes up in front, any other behind what they read. */
  readonly emitPanelCard: (panel: string, card: RaisedPanelCard, inFront: boolean) => string;
  readonly keepPanelCard: (panel: string, id: string, kept: StoreValue) => void;
  /** Points the captain's next message at a task while the card is shown. */
  readonly aimPanelCard: (panel: string, id: string, taskId: string | null) => void;
  readonly closePanelCard: (panel: string, id: string) => void;
  readonly closePanelCards: (panel: string) => void;
}

export const panelCardSlice: Slice<PanelCardSlice> = ({ set, get }) => {
  // The last number tried for each panel. Closing cards leaves it alone, so no number is given out
  // twice: after card-1 to card-8 are closed, the next is card-9.
  const counts = new Map<string, number>();
  const freshId = (panel: string, taken: readonly string[]): string => {
    const count = (counts.get(panel) ?? 0) + 1;
    counts.set(panel, count);
    const id = `card-${count}`;
    // A panel can name a card "card-2" itself, so a number in use is skipped. The count rises with
    // each try, which ends the search.
    return taken.includes(id) ? freshId(panel, taken) : id;
  };
  const change = (panel: string, id: string, fields: Partial<PanelCard>) =>
    set((state) =>
      withEntryChanged(state, 'panel-card', panelCardEntryId(panel, id), (entry) => ({
        ...entry,
        panelCard: { ...entry.panelCard, ...fields },
      })),
    );

  return {
    emitPanelCard(panel, { id: given, width, ...card }, inFront) {
      const state = get();
      const up = cardsOf(state, panel);
      const known = up.find(({ panelCard }) => panelCard.id === given);
      // A revision passes at the limit because it adds no card. The check comes before an id is
      // made, so a refused card uses up no number.
      if (!known && up.length >= PANEL_OPEN_CARDS_MAX) {
        throw new Error(`${PANEL_OPEN_CARDS_MAX} cards open; close one with cards.close first`);
      }
      const taken = up.map(({ panelCard }) => panelCard.id);
      const id = given ?? freshId(panel, taken);
      // A revision replaces the entry whole: a title, data or width left out this time is gone,
      // while `kept` and `aim` carry over.
      const entry: HeldEntryOf<'panel-card'> = {
        held: 'panel-card',
        id: panelCardEntryId(panel, id),
        panelCard: {
          ...card,
          panel,
          id,
          revision: known ? known.panelCard.revision + 1 : 0,
          kept: known?.panelCard.kept,
          aim: known?.panelCard.aim ?? null,
        },
        ...(width && { width }),
      };
      // A quiet revision is swapped in where it stands. Sent through `withEntryBehind`, it would
      // leave two entries under one id.
      if (inFront) set({ ...withEntryShown(state, entry), focusRequest: state.focusRequest + 1 });
      else if (known) set(withEntryChanged(state, 'panel-card', entry.id, () => entry));
      else set(withEntryBehind(state, entry));
      return id;
    },
    keepPanelCard: (panel, id, kept) => change(panel, id, { kept }),
    aimPanelCard: (panel, id, aim) => change(panel, id, { aim }),
    closePanelCard: (panel, id) =>
      set((state) => withoutEntries(state, (entry) => entry.id === panelCardEntryId(panel, id))),
    closePanelCards: (panel) =>
      set((state) =>
        withoutEntries(state, (entry) => entry.held === 'panel-card' && entry.panelCard.panel === panel),
      ),
  };
};

function cardsOf({ records }: StackFields, panel: string): readonly HeldEntryOf<'panel-card'>[] {
  return records
    .filter((entry) => entry.held === 'panel-card')
    .filter(({ panelCard }) => panelCard.panel === panel);
}

/** Puts an entry next to the one that is being read, marked new. */
function withEntryBehind(state: StackFields, entry: HeldEntryOf<'panel-card'>): StackFields {
  const shown = shownEntry(state);
  // With the window's entry at index 0 shown, the new one goes in at 1; with a home's card shown,
  // it goes to the end of the records.
  const place = shown && isHeldEntry(shown) ? state.records.indexOf(shown) + 1 : state.records.length;
  return withRecords(
    { ...state, unreadCardIds: [...state.unreadCardIds, entry.id] },
    state.records.toSpliced(place, 0, entry),
  );
}
