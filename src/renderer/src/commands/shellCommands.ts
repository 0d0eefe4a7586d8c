/*
 * Maps command ids to what they do in this window. `runCommand` looks an entry up and hands it the
 * store's state as it is at that moment, so entries take both values and actions from that one
 * snapshot. Some call a store action, some ask the program through `ambrovex`, and others press a
 * button that the page already draws. Entries for paging cards are wrapped by `keepingFocus` and
 * those for size are made by `sized`. Order matters around the spread of `CARD_COMMANDS`: it
 * replaces entries of the same id above it, and is replaced by those below it.
 */
import type { CommandId, SizeCommandId } from '../../../shared/keyboard/commands.ts';
import { sizeAfter } from '../../../shared/looks/sizeAfter.ts';
import { toggleMusic } from '../ambient/musicChoices.ts';
import { CARD_COMMANDS } from '../cards/cardCommands.ts';
import { ignored } from '../common/ignored.ts';
import { openCardsWindow } from '../composer/lendMessage.ts';
import { startFeedback } from '../composer/startFeedback.ts';
import { startSecretsMove } from '../composer/startSecretsMove.ts';
import { moveToRegion } from '../focus/windowRegions.ts';
import { pressMove } from '../keys/moveKeys.ts';
import { shellStore } from '../state/shell.ts';
import type { ShellState } from '../state/shellStore.ts';

/** What a command does. It runs only while nothing refuses it. */
export type ShellCommand = (shell: ShellState) => void;

/**
 * The commands that this window has. One that isn't here is in no list, and its key does nothing: a part of the window
 * adds the commands that it brings.
 */
export const SHELL_COMMANDS: Readonly<Partial<Record<CommandId, ShellCommand>>> = {
  'commands.search': ({ commandSearchOpen, openCommandSearch, closeCommandSearch }) =>
    commandSearchOpen ? closeCommandSearch() : openCommandSearch(),

  'settings.open': ({ openSettings }) => openSettings(),
  'settings.keyboard': ({ openSettings }) => openSettings('keyboard'),
  'settings.usage': ({ openSettings }) => openSettings('usage'),
  'settings.secrets': ({ openSettings }) => openSettings('secrets'),
  'settings.integrations': ({ openSettings }) => openSettings('integrations'),
  'secrets.move-in': () => startSecretsMove(),
  'feedback.send': () => startFeedback(),
  'settings.automation': ({ openSettings }) => openSettings('automation'),
  'automation.pause-all': () => void ambrovex.automation.pauseAll(),
  'settings.runbooks': ({ openSettings }) => openSettings('runbooks'),
  // Its button there says why a folder can't be opened.
  'runbooks.folder': ({ openSettings }) =>
    void ambrovex.app.openRunbookFolder(null).catch(() => openSettings('runbooks')),
  'usage.unit': ({ appearance, changeAppearance }) =>
    void changeAppearance('usageUnit', { usageUnit: appearance.usageUnit === 'usd' ? 'tokens' : 'usd' }),

  'cards.next': keepingFocus(({ nextCard }) => nextCard()),
  'cards.previous': keepingFocus(({ prevCard }) => prevCard()),
  'cards.next-new': keepingFocus(({ showNewCard }) => showNewCard()),
  ...CARD_COMMANDS,
  'cards.own-window': () => void openCardsWindow(shellStore),

  'computers.previous': () => turnCrewPage('previous'),
  'computers.next': () => turnCrewPage('next'),

  'projects.focus': ({ openProjectRow }) => openProjectRow(),
  'projects.show-all': ({ focusProject }) => focusProject(null),

  'whats-new.show': () => void ambrovex.update.showNote().catch(ignored),
  'updates.check': ({ openSettings, checkUpdate }) => {
    // The settings open first and the check isn't waited for, so the page is there however long
    // the check takes.
    openSettings('general');
    void checkUpdate();
  },
  'updates.show': ({ openSettings }) => openSettings('general'),
  'updates.later': ({ putOffUpdate }) => void putOffUpdate(),

  'ambient.play': toggleMusic,
  'ambient.choose': () => document.querySelector<HTMLButtonElement>('[data-ambient-choose]')?.click(),

  'message.take-back': ({ takeBackLast }) => void takeBackLast(),
  'focus.main-message': ({ focusMainMessage }) => focusMainMessage(),
  'steerwright.reply': ({ openConversation }) => openConversation(),

  'regions.next': () => moveToRegion('next'),
  'regions.previous': () => moveToRegion('previous'),
  'regions.left': () => moveToRegion('left'),
  'regions.right': () => moveToRegion('right'),
  'regions.up': () => moveToRegion('up'),
  'regions.down': () => moveToRegion('down'),

  'move.left': () => pressMove('move.left'),
  'move.right': () => pressMove('move.right'),
  'move.up': () => pressMove('move.up'),
  'move.down': () => pressMove('move.down'),
  'move.page-up': () => pressMove('move.page-up'),
  'move.page-down': () => pressMove('move.page-down'),
  'move.start': () => pressMove('move.start'),
  'move.end': () => pressMove('move.end'),
  'move.cancel': () => pressMove('move.cancel'),

  // Their keys never come here: the program runs them itself.
  'size.larger': sized('size.larger'),
  'size.smaller': sized('size.smaller'),
  'size.reset': sized('size.reset'),
};

/** Whoever pages from inside the card goes on reading in the next one. */
function keepingFocus(page: ShellCommand): ShellCommand {
  // Wraps a paging command once, when the table is built; where the focus is gets looked up afresh
  // at each run.
  return (shell) => {
    // Has to be read before paging, because the new card can take the place of the element that
    // holds the focus, and then nothing would tell that it was inside.
    const wasInCard = document.activeElement?.closest('[data-window-region="card"]');
    page(shell);
    // Asks for the focus only if it was in the card. Someone who pages from elsewhere, such as the
    // message field, keeps their place.
    if (wasInCard) shell.askForFocus();
  };
}

function sized(command: SizeCommandId): ShellCommand {
  // The command is fixed when the table is built, but the size comes from the state at each run,
  // so pressing again steps on from the size that the state holds by then. The change isn't waited
  // for.
  return ({ appearance, changeAppearance }) =>
    void changeAppearance('size', { size: sizeAfter(command, appearance.size) });
}

/** The stage's own way there: what it shows is loaded with the crew. */
function turnCrewPage(way: 'previous' | 'next'): void {
  // Clicking the drawn button takes the same path as a person's click. Where no such button is
  // drawn nothing happens, and a disabled one ignores the click too.
  document.querySelector<HTMLButtonElement>(`[data-crew-page="${way}"]`)?.click();
}
