import type { AnyCommandId } from '../../../shared/keyboard/commands.ts';
import { CARD_OVERLAY_ATTRIBUTE } from '../../../shared/looks/window.ts';

/** Whether this page is the cards' own window. */
export function isCardOverlayPage(): boolean {
  return typeof document !== 'undefined' && document.documentElement.hasAttribute(CARD_OVERLAY_ATTRIBUTE);
}

/** What belongs to a card and to the message under it. */
const CARD_COMMANDS =
  /^(?:cards\.(?!show-|own-window)|choices\.|questions\.|find\.|pictures\.|focus\.|message\.|move\.|regions\.|size\.)/;

/** Whether the cards' own window runs a command: none that reaches past the shown card. */
export function overlayRunsCommand(id: AnyCommandId): boolean {
  return CARD_COMMANDS.test(id);
}
