/*
 * Gathers from the document, the card and panel registries and the shell store what a refusal
 * needs to know. Nearly everything is read at the call, so a result describes that moment and has
 * to be asked for again after the page changes.
 */
import { panelCommandGone } from '../../../shared/i18n/messages.ts';
import { cardTabs, hasCardControl } from '../cards/cardCommands.ts';
import { modalOpen } from '../focus/available.ts';
import { panelCommands } from '../panels/commands/panelCommands.ts';
import { shellStore } from '../state/shell.ts';
import { CARD_TABS, CLEAR, type WindowFacts } from './windowFacts.ts';

const VIEWER = '[data-picture-viewer]';

/** What holds on the page now. The facts of parts that aren't drawn are as on a clear page. */
export function readWindowFacts(): WindowFacts {
  return {
    ...CLEAR,
    dialogOpen: modalOpen(),
    browserReply: hasCardControl('[data-browser-state] [data-key-command="cards.thread"]'),
    browserPointAt: hasCardControl('[data-browser-point]'),
    viewerOpen: document.querySelector(`${VIEWER} [data-picture]`) !== null,
    viewerPointAt: document.querySelector(`${VIEWER} [data-key-command="cards.point-at"]`) !== null,
    answerDoneReady: hasCardControl('[data-card-done]'),
    closeDoneReady: hasCardControl('[data-close-done]'),
    threadJump: hasCardControl('[data-thread-jump]'),
    tabs: readTabs(),
    computers: readCrewPages(),
    updateAvailable: shellStore.getState().updateStatus?.updateAvailable === true,
    secretsMissing: !shellStore.getState().settingsSections.includes('secrets'),
    // Looks the command up when it is asked about, not when the facts are read. One that is no
    // longer registered is refused with words of its own.
    panelCommand: (id, recording) => {
      const command = panelCommands.get(id);
      return command ? command.refusal(recording) : panelCommandGone();
    },
  };
}

function readTabs(): WindowFacts['tabs'] {
  const tabs = cardTabs();
  // Finding the shown tab among `CARD_TABS` also narrows its type; a tab that isn't listed there
  // gives null.
  const shown = CARD_TABS.find((tab) => tab === tabs?.shown);
  if (!tabs || !shown) return null;
  // Filtering the fixed list keeps its order, whatever order the card offers its tabs in.
  return { offered: CARD_TABS.filter((tab) => tabs.offered.includes(tab)), shown };
}

function readCrewPages(): WindowFacts['computers'] {
  const { crewPages, byProject } = document.querySelector<HTMLElement>('[data-crew-pages]')?.dataset ?? {};
  // "1 4" gives page 1 of 4. Without the attribute the empty text splits into a single part, so
  // `pages` is undefined and the answer is null.
  const [page, pages] = (crewPages ?? '').split(' ').map(Number);
  return page === undefined || pages === undefined ? null : { page, pages, byProject: byProject === 'true' };
}
