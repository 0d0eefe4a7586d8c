import type { CommandId } from '../../../shared/keyboard/commands.ts';
import { TYPING_CONTROL_SELECTOR } from '../../../shared/keyboard/typing.ts';

export type MoveCommandId = Extract<CommandId, `move.${string}`>;

interface Move {
  /** The key that does the same on every keyboard. */
  readonly key: string;
  /** Where it takes the cursor of a text field. */
  readonly cursor?: readonly [direction: string, by: string];
  /** How far it scrolls what is being read, as a share of its height; the infinite ones go to its ends. */
  readonly scrolls?: number;
}

const LINE = 0.1;
const PAGE = 0.9;

const MOVES: Readonly<Record<MoveCommandId, Move>> = {
  'move.left': { key: 'ArrowLeft', cursor: ['left', 'character'] },
  'move.right': { key: 'ArrowRight', cursor: ['right', 'character'] },
  'move.up': { key: 'ArrowUp', cursor: ['backward', 'line'], scrolls: -LINE },
  'move.down': { key: 'ArrowDown', cursor: ['forward', 'line'], scrolls: LINE },
  'move.page-up': { key: 'PageUp', scrolls: -PAGE },
  'move.page-down': { key: 'PageDown', scrolls: PAGE },
  'move.start': { key: 'Home', cursor: ['backward', 'lineboundary'], scrolls: -Infinity },
  'move.end': { key: 'End', cursor: ['forward', 'lineboundary'], scrolls: Infinity },
  'move.cancel': { key: 'Escape' },
};

/** Does what the arrows, Escape and their neighbours do where the focus is, for the keys that stand for them. */
export function pressMove(command: MoveCommandId): void {
  const { key, cursor, scrolls } = MOVES[command];
  const target = document.activeElement ?? document.body;
  const press = new KeyboardEvent('keydown', { key, code: key, bubbles: true, cancelable: true });
  if (!target.dispatchEvent(press)) return;
  // The browser itself does the rest only for a key of the keyboard.
  if (target.matches(TYPING_CONTROL_SELECTOR)) {
    if (cursor) getSelection()?.modify('move', ...cursor);
  } else if (scrolls !== undefined) {
    scrollFrom(target, scrolls);
  }
}

function scrollFrom(element: Element, share: number): void {
  const scroller = scrollerOf(element);
  if (!scroller) return;
  const { clientHeight, scrollHeight } = scroller;
  scroller.scrollBy({ top: Number.isFinite(share) ? share * clientHeight : Math.sign(share) * scrollHeight });
}

function scrollerOf(element: Element | null): Element | null {
  if (!element) return null;
  const scrolls = element.scrollHeight > element.clientHeight;
  const isScroller = scrolls && /auto|scroll/.test(getComputedStyle(element).overflowY);
  return isScroller ? element : scrollerOf(element.parentElement);
}
