import {
  cardLeaveHide,
  cardLeaveHideTask,
  cardLeaveHideView,
  cardLeavePutAside,
  cardLeavePutAsideRest,
  cardNoteDone,
} from '../i18n/messages.ts';

/** A control that takes an entry off the stage: its name, and the words while the pointer rests on it. */
export interface CardLeave {
  readonly label: () => string;
  readonly restWords: () => string;
}

/** The ways to leave an entry of the stack without choosing. */
export const CARD_LEAVE = {
  /** A live card. */
  decision: { label: cardLeavePutAside, restWords: cardLeavePutAsideRest },
  /** A panel's card, and any view that the window keeps. */
  'window-panel': { label: cardLeaveHide, restWords: cardLeaveHideView },
  /** A task's record or browser. */
  task: { label: cardLeaveHide, restWords: cardLeaveHideTask },
} as const satisfies Readonly<Record<string, CardLeave>>;

export const NOTE_DONE_LABEL = cardNoteDone;
