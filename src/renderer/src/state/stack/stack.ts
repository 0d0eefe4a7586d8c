import type { Card } from '../../../../shared/cards/card.ts';
import { onStage } from '../../../../shared/cards/stack.ts';
import { sameValue } from '../../../../shared/common/sameValue.ts';
import { withFields } from '../../common/withFields.ts';
import type { HeldEntry } from './heldEntry.ts';

export type StackEntry = Card | HeldEntry;

/** One sighting of a card's update in this window. */
export interface SeenIntent {
  readonly kind: 'seen';
  readonly card: string;
  readonly lifecycle?: string;
  readonly update: string;
}

/** What the project focus keeps off the stack, and what it lets through for as long as that focus stands. */
export interface CardHold {
  readonly heldBackCardIds: readonly string[];
  readonly letThroughCardIds: readonly string[];
  readonly letThroughFocus: string | null;
}

export interface StackFields extends CardHold {
  /** Every card that the home last pushed, in its order, the ones put aside included. */
  readonly cards: readonly Card[];
  /** The place of the shown entry on the visible stack. */
  readonly cardIndex: number;
  /** The window's own entries, which come before the cards. */
  readonly records: readonly HeldEntry[];
  readonly unreadCardIds: readonly string[];
  readonly cardsSeeded: boolean;
  readonly seenIntents: readonly SeenIntent[];
  /** The cards that have been on the stage since they came: only the first time may one come forward by itself. */
  readonly stagedCardIds: readonly string[];
}

export const EMPTY_STACK: StackFields = {
  cards: [],
  cardIndex: 0,
  records: [],
  unreadCardIds: [],
  heldBackCardIds: [],
  letThroughCardIds: [],
  letThroughFocus: null,
  cardsSeeded: false,
  seenIntents: [],
  stagedCardIds: [],
};

export function isHeldEntry(entry: StackEntry): entry is HeldEntry {
  return 'held' in entry;
}

/** The cards that can be paged to, in the home's order. */
export function visibleCards(cards: readonly Card[], heldBackCardIds: readonly string[]): readonly Card[] {
  return cards.filter((card) => !card.minimized && mayShow(card, heldBackCardIds));
}

/** The cards that the person put aside, and that are there again as soon as they are brought back. */
export function cardsAside({
  cards,
  heldBackCardIds,
}: Pick<StackFields, 'cards' | 'heldBackCardIds'>): readonly Card[] {
  return cards.filter((card) => card.minimized && mayShow(card, heldBackCardIds));
}

function mayShow(card: Card, heldBackCardIds: readonly string[]): boolean {
  return (
    onStage(card) &&
    // An earlier version of the home sent a card away with the reply under it.
    (card.awaiting !== 'answer' || card.sentBackAt !== undefined) &&
    !heldBackCardIds.includes(card.id)
  );
}

export function visibleStack({
  cards,
  heldBackCardIds,
  records,
}: Pick<StackFields, 'cards' | 'heldBackCardIds' | 'records'>): readonly StackEntry[] {
  return [...records, ...visibleCards(cards, heldBackCardIds)];
}

export function shownEntry(state: StackFields): StackEntry | undefined {
  const stack = visibleStack(state);
  return stack[shownPlace(state, stack)];
}

/** How many entries marked new stand before and after the shown one. */
export function unreadAround(state: StackFields): { readonly before: number; readonly after: number } {
  const stack = visibleStack(state);
  const shown = shownPlace(state, stack);
  const places = stack.flatMap(({ id }, place) => (state.unreadCardIds.includes(id) ? [place] : []));
  return {
    before: places.filter((place) => place < shown).length,
    after: places.filter((place) => place > shown).length,
  };
}

/** The entry that would come up if the shown one went now. */
export function dismissalSuccessor(
  stack: readonly StackEntry[],
  shown: number,
  unreadCardIds: readonly string[],
): StackEntry | undefined {
  const rest = stack.toSpliced(shown, 1);
  return rest[successorPlace(rest, shown, unreadCardIds)];
}

/** Whether the person has yet to see an entry, or a card's newest update. */
export function isNewEntry(state: Pick<StackFields, 'unreadCardIds'>, entry: StackEntry): boolean {
  if (state.unreadCardIds.includes(entry.id)) return true;
  return !isHeldEntry(entry) && entry.currentUpdateId !== undefined && !entry.currentUpdateSeen;
}

/** The next new entry after the shown one, round the stack's end. */
export function nextNewEntry(state: StackFields): StackEntry | undefined {
  const stack = visibleStack(state);
  const shown = shownPlace(state, stack);
  return [...stack.slice(shown + 1), ...stack.slice(0, shown)].find((entry) => isNewEntry(state, entry));
}

/** Shows an entry of the visible stack. */
export function withShown(state: StackFields, id: string): StackFields {
  const place = visibleStack(state).findIndex((entry) => entry.id === id);
  if (place < 0) return state;
  return withFields(state, {
    cardIndex: place,
    unreadCardIds: state.unreadCardIds.filter((unread) => unread !== id),
  });
}

/** Pages round the stack. */
export function withPaged(state: StackFields, step: 1 | -1): StackFields {
  const stack = visibleStack(state);
  const next = stack.at((shownPlace(state, stack) + step) % stack.length);
  return next ? withShown(state, next.id) : state;
}

/**
 * The stack with other entries of the window's own. Where the shown one went, `next` comes up, or else its successor.
 */
export function withRecords(state: StackFields, records: readonly HeldEntry[], next?: string): StackFields {
  return followed(state, { ...state, records }, next);
}

export interface Reconciled {
  readonly stack: StackFields;
  /** The shown card has left the stack. */
  readonly lostCard: boolean;
  /** Something new stands on the stack that the person isn't looking at. */
  readonly news: boolean;
}

/**
 * What a snapshot of the home's cards makes of the stack. The first one only fills it. Afterwards the person goes on
 * reading what they read, wherever it stands now, and what arrives is marked new. Only a card that says it continues
 * the one being read comes forward by itself, once.
 */
export function reconcileStack(
  state: StackFields,
  cards: readonly Card[],
  hold: CardHold = state,
  mayComeForward = true,
): Reconciled {
  const before = visibleStack(state);
  const wasThere = (id: string) => before.some((entry) => entry.id === id);
  const kept = keptCards(state.cards, withSightings(cards, state.seenIntents));
  const visible = visibleCards(kept, hold.heldBackCardIds);
  const wasStaged = (id: string) => state.stagedCardIds.includes(id);

  const arrived = visible.filter(({ id, seen }) => (state.cardsSeeded ? !wasThere(id) : !seen));
  const forward = arrived.find(({ id, holdsPlace }) => holdsPlace && !wasStaged(id));
  const stack = followed(
    state,
    {
      ...state,
      cards: kept,
      heldBackCardIds: hold.heldBackCardIds,
      letThroughCardIds: hold.letThroughCardIds,
      letThroughFocus: hold.letThroughFocus,
      unreadCardIds: [...state.unreadCardIds, ...arrived.map(({ id }) => id)],
      stagedCardIds: kept.filter((card) => wasStaged(card.id) || visible.includes(card)).map(({ id }) => id),
      cardsSeeded: true,
    },
    state.cardsSeeded && mayComeForward ? forward?.id : undefined,
  );
  const shown = shownEntry(state);
  return {
    stack,
    lostCard: shown !== undefined && !visibleStack(stack).some(({ id }) => id === shown.id),
    news: state.cardsSeeded && arrived.some(({ id }) => stack.unreadCardIds.includes(id)),
  };
}

/**
 * A change of what is on the stack, with the shown entry followed to its new place. One that went gives way to the
 * conversation that brought it forward, or to its successor. `next` comes up instead, where it is there.
 */
function followed(before: StackFields, after: StackFields, next?: string): StackFields {
  const stackBefore = visibleStack(before);
  const place = shownPlace(before, stackBefore);
  const shown = stackBefore[place]?.id;
  const stack = visibleStack(after);
  const placeOf = (id: string | undefined) => stack.findIndex((entry) => entry.id === id);
  const unread = after.unreadCardIds.filter((id) => placeOf(id) >= 0);

  const opener = after.records.find((entry) => shown !== undefined && openedBy(entry) === shown);
  const goneBefore = stackBefore.slice(0, place).filter(({ id }) => placeOf(id) < 0).length;
  const cardIndex =
    [placeOf(next), placeOf(shown), placeOf(opener?.id)].find((found) => found >= 0) ??
    (shown === undefined ? 0 : successorPlace(stack, place - goneBefore, unread));
  return withFields(before, {
    ...after,
    records: after.records.map((entry) => (placeOf(openedBy(entry)) < 0 ? withoutOpened(entry) : entry)),
    cardIndex,
    unreadCardIds: unread.filter((id) => id !== stack[cardIndex]?.id),
  });
}

/** The entry that comes up in a place that was left: what is new, else the next card, else the one before it. */
function successorPlace(
  stack: readonly StackEntry[],
  place: number,
  unreadCardIds: readonly string[],
): number {
  const found = [
    stack.findIndex(({ id }) => unreadCardIds.includes(id)),
    stack.findIndex((entry, at) => at >= place && !isHeldEntry(entry)),
    stack.findLastIndex((entry) => !isHeldEntry(entry)),
  ];
  return found.find((at) => at >= 0) ?? 0;
}

function shownPlace({ cardIndex }: StackFields, stack: readonly StackEntry[]): number {
  return Math.max(0, Math.min(cardIndex, stack.length - 1));
}

function openedBy(entry: HeldEntry): string | undefined {
  return entry.held === 'conversation' ? entry.conversation.opened : undefined;
}

function withoutOpened(entry: HeldEntry): HeldEntry {
  if (entry.held !== 'conversation' || entry.conversation.opened === undefined) return entry;
  const { opened, ...conversation } = entry.conversation;
  return { ...entry, conversation };
}

/** What was looked at in this window counts as seen before the home says so. */
function withSightings(cards: readonly Card[], seen: readonly SeenIntent[]): readonly Card[] {
  return cards.map((card) =>
    !card.currentUpdateSeen && seen.some((intent) => isSightingOf(intent, card))
      ? { ...card, currentUpdateSeen: true }
      : card,
  );
}

export function isSightingOf({ card, lifecycle, update }: SeenIntent, of: Card): boolean {
  return card === of.id && lifecycle === of.lifecycleId && update === of.currentUpdateId;
}

/** The cards with each one that has not changed as the very record it was. */
function keptCards(before: readonly Card[], now: readonly Card[]): readonly Card[] {
  return now.map((card) => {
    const known = before.find(({ id }) => id === card.id);
    return known && sameValue(known, card) ? known : card;
  });
}
