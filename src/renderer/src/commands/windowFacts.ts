import type { PanelCommandId } from '../../../shared/keyboard/commands.ts';

/**
 * What a command's refusal has to know of the page at the moment it is asked, beside the shell's state. A part of the
 * window that brings a fact adds it here and in `readWindowFacts.ts`.
 */
export interface WindowFacts {
  /** A modal dialog other than command search holds the focus. */
  readonly dialogOpen: boolean;
  /** The shown browser of a task has a field for its request, and shows a page to point at. */
  readonly browserReply: boolean;
  readonly browserPointAt: boolean;
  /** A card's picture is open, and can be pointed at. */
  readonly viewerOpen: boolean;
  readonly viewerPointAt: boolean;
  /** The shown card's written answer has its Done. */
  readonly answerDoneReady: boolean;
  /** The record that is shown can be closed as done. */
  readonly closeDoneReady: boolean;
  /** The shown card's thread is read above its latest message. */
  readonly threadJump: boolean;
  /** The tabs of the shown card, and the one that shows. */
  readonly tabs: { readonly offered: readonly CardTab[]; readonly shown: CardTab } | null;
  /** The stage's page of work computers, counted from 0. */
  readonly computers: { readonly page: number; readonly pages: number; readonly byProject: boolean } | null;
  readonly updateAvailable: boolean;
  readonly secretsMissing: boolean;
  /** Why a panel's command can't run now. */
  readonly panelCommand: (command: PanelCommandId, recording: boolean) => string | undefined;
}

export const CARD_TABS = ['info', 'crewmate', 'browser', 'activity', 'cards'] as const;
export type CardTab = (typeof CARD_TABS)[number];

/** A page where none of it is so. */
export const CLEAR: WindowFacts = {
  dialogOpen: false,
  browserReply: false,
  browserPointAt: false,
  viewerOpen: false,
  viewerPointAt: false,
  answerDoneReady: false,
  closeDoneReady: false,
  threadJump: false,
  tabs: null,
  computers: null,
  updateAvailable: false,
  secretsMissing: false,
  panelCommand: () => undefined,
};
