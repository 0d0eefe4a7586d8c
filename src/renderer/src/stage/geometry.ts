import type { CardWidth } from '../../../shared/cards/card.ts';
import { CARD_WIDTH_PX, cardWidthPx } from '../../../shared/looks/window.ts';

/** The air beside a card, or beside a card and its thread, on both sides together. */
export const THREAD_STAGE_MARGIN = 32;
/** The narrowest that a card can be dragged. */
export const CARD_DRAG_MIN = 480;
const THREAD_WIDTH = 360;
/** A card beside its thread is never narrower than this while the rails have width to give. */
const FOLD_FLOOR = 400;
/** On a narrower stage the thread takes the card's place. */
const IN_PLACE_FLOOR = 720;

/** How wide a card asks to be: as the home decided, or as the person dragged it. */
export interface CardSizeRequest {
  readonly width?: CardWidth | undefined;
  readonly dragged?: number | undefined;
}

export interface CardPlacement {
  /** Whether the rails fold away, to give the card their width. */
  readonly folded: boolean;
  readonly card: number;
}

export interface ThreadPlacement extends CardPlacement {
  readonly home: 'beside' | 'in-place';
  readonly thread: number;
}

export function requestedCardWidth({ width, dragged }: CardSizeRequest): number {
  if (dragged === undefined) return cardWidthPx(width);
  return Math.max(CARD_DRAG_MIN, Math.min(dragged, CARD_WIDTH_PX.full));
}

export function cardWidthFor(request: CardSizeRequest, stage: number): number {
  return Math.min(requestedCardWidth(request), stage - THREAD_STAGE_MARGIN, CARD_WIDTH_PX.full);
}

/** Where a card stands between rails that take `clearance` off the window. */
export function cardPlacement(
  windowWidth: number,
  clearance: number,
  request: CardSizeRequest,
): CardPlacement {
  const room = windowWidth - clearance - THREAD_STAGE_MARGIN;
  // A card that nobody dragged gives way itself first, down to the usual narrow width.
  const needed = request.dragged === undefined ? CARD_WIDTH_PX.regular : requestedCardWidth(request);
  const folded = clearance > 0 && room < needed;
  return { folded, card: cardWidthFor(request, folded ? windowWidth : windowWidth - clearance) };
}

/** Where a card stands with its thread open. */
export function threadPlacement(
  windowWidth: number,
  clearance: number,
  cardWidth: number = CARD_WIDTH_PX.regular,
): ThreadPlacement {
  if (windowWidth < IN_PLACE_FLOOR) {
    const card = Math.min(cardWidth, windowWidth - THREAD_STAGE_MARGIN);
    return { home: 'in-place', folded: clearance > 0, card, thread: card };
  }
  const besideThread = (width: number) => Math.min(cardWidth, width - THREAD_STAGE_MARGIN - THREAD_WIDTH);
  const folded = clearance > 0 && besideThread(windowWidth - clearance) < FOLD_FLOOR;
  const card = besideThread(folded ? windowWidth : windowWidth - clearance);
  return { home: 'beside', folded, card, thread: THREAD_WIDTH };
}

/** What the rails take off the window's width for a card that stays in its middle. */
export function centeredRailsWidth(left: number, right: number): number {
  return 2 * Math.max(left, right);
}
