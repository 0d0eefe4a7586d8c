import type { CommandId } from '../../../shared/keyboard/commands.ts';
import { focusWithRing } from '../design/focus/focusWithRing.ts';
import { available } from '../focus/available.ts';
import type { ShellState } from '../state/shellStore.ts';
import { askToSavePicture } from './pictures/savePictureEvent.ts';
import { askQuestionStep } from './questionEvent.ts';
import { askNextRevision } from './revisionEvent.ts';

const CARD = '[data-stage-entry="shown"]';
const BODY = '[data-card-body]';
const HOME_WAIT_MS = 2_000;

/**
 * What the window's commands do with the shown card. Each presses the control that does the same, so that a key, a click
 * and command search all take the same way.
 */
export const CARD_COMMANDS = {
  'cards.done': press('[data-card-done]'),
  'tasks.close-done': press('[data-close-done]'),
  'cards.decline': press('[data-card-declines]'),
  'cards.minimize': press('[data-card-leave]'),
  'cards.maximize': (shell) => {
    press('[data-card-size-toggle]')();
    // The other size's control takes its place.
    requestAnimationFrame(() => focusOn('[data-card-size-toggle]')(shell));
  },
  'cards.thread': press('[data-key-command="cards.thread"]'),
  'cards.thread-new': press('[data-thread-jump]'),
  'cards.point-at': pointAt,
  'pictures.save': askToSavePicture,
  'cards.next-revision': () => askNextRevision(control(BODY)),

  'cards.show-info': press('[data-card-tab="info"]'),
  'cards.show-cards': press('[data-card-tab="cards"]'),
  'cards.show-activity': press('[data-card-tab="activity"]'),
  'cards.show-crewmate': press('[data-card-tab="crewmate"]'),
  'cards.show-browser': press('[data-card-tab="browser"]'),
  'tabs.next': () => stepTab(1),
  'tabs.previous': () => stepTab(-1),

  'choices.recommended': press('[data-key-command="choices.recommended"]'),
  'choices.second': press('[data-key-command="choices.second"]'),
  'choices.third': press('[data-key-command="choices.third"]'),
  'choices.fourth': press('[data-key-command="choices.fourth"]'),
  'questions.next': () => askQuestionStep(control(BODY), 1),
  'questions.previous': () => askQuestionStep(control(BODY), -1),

  'find.open': openFind,
  'find.next': stepFind('next'),
  'find.previous': stepFind('previous'),

  'browser.control': press('[data-browser-control]'),
  'browser.page': focusOn('[data-browser-page]'),

  'focus.card-actions': focusOn('[data-card-actions] button'),
  'focus.card-body': focusOn(BODY),
  'focus.card-reply': (shell) => {
    // On a narrow stage the thread stands where the card was.
    const toCard = control('[data-thread-switch="card"]') ?? control('[data-crew-unfold]');
    toCard?.click();
    const focus = () => focusOn('[data-message-field="reply"]')(shell);
    if (toCard) requestAnimationFrame(focus);
    else focus();
  },
} as const satisfies Partial<Record<CommandId, (shell: ShellState) => void>>;

/** Whether a control of the shown card is there to be pressed. */
export function hasCardControl(selector: string): boolean {
  return control(selector) !== undefined;
}

/** The tabs of the shown card by their names, and the one that shows. */
export function cardTabs(): { readonly offered: readonly string[]; readonly shown: string } | undefined {
  const tabs = [...document.querySelectorAll<HTMLElement>(`${CARD} [data-card-tab]`)].filter(available);
  const shown = tabs.find((each) => each.ariaSelected === 'true')?.dataset.cardTab;
  return shown === undefined
    ? undefined
    : { offered: tabs.map(({ dataset }) => dataset.cardTab ?? ''), shown };
}

function stepTab(step: 1 | -1): void {
  const { offered = [], shown = '' } = cardTabs() ?? {};
  const next = offered.at((offered.indexOf(shown) + step) % offered.length);
  control(`[data-card-tab="${next}"]`)?.click();
}

/** The picture that is open takes it from the card. */
function pointAt(): void {
  const switches = '[data-key-command="cards.point-at"]';
  const inViewer = document.querySelector<HTMLElement>(`[data-picture-viewer] ${switches}`);
  (inViewer ?? control(switches))?.click();
}

function openFind(): void {
  const field = control('[data-card-find] input');
  if (field instanceof HTMLInputElement) field.select();
  else control('[data-find-open]')?.click();
}

function stepFind(way: 'next' | 'previous'): () => void {
  return () => {
    const step = control(`[data-find-step="${way}"]`);
    if (step) step.click();
    else openFind();
  };
}

function press(selector: string): () => void {
  return () => control(selector)?.click();
}

/** From Settings it goes home first, which takes a moment to draw. */
function focusOn(selector: string): (shell: Pick<ShellState, 'view' | 'setView'>) => void {
  return ({ view, setView }) => {
    if (view === 'settings') setView('home');
    const until = performance.now() + (view === 'settings' ? HOME_WAIT_MS : 0);
    const look = () => {
      const found = control(selector);
      if (found) focusWithRing(found);
      else if (performance.now() < until) requestAnimationFrame(look);
    };
    look();
  };
}

function control(selector: string): HTMLElement | undefined {
  return [...document.querySelectorAll(`${CARD} ${selector}`)].filter(available)[0];
}
