/*
 * Draws each view of the hand-over as HTML and reads the person's press back out of an address.
 * The kind of a view picks title, text and buttons in handOverBody; handOverPage puts style around
 * them and, while the move works, a script that keeps fetching the live part. Buttons submit a
 * form to HAND_OVER_ADDRESS, so a press arrives as a navigation that actionOf can read. Words,
 * names and paths pass through escaped on their way into the markup.
 */
import type { MoveProgress, MoveRefusal } from '../../core/folderMove/folderMove.ts';
import { formatDateTime } from '../../shared/i18n/formats.ts';
import {
  handoverAgain,
  handoverAskText,
  handoverAskTitle,
  handoverBring,
  handoverCopying,
  handoverFinishing,
  handoverKeep,
  handoverLastOpened,
  handoverLater,
  handoverNeverOpened,
  handoverQuit,
  handoverQuitLine,
  handoverQuitting,
  handoverStopNow,
  handoverStoppingText,
  handoverStoppingTitle,
  handoverVerifying,
  handoverWontStopText,
  handoverWontStopTitle,
  handoverWorkingTitle,
} from '../../shared/i18n/messages.ts';
import { BASE_TOKENS, type Base } from '../../shared/looks/colorTokens.ts';
import { type HandOverNames, type MoveClock, progressWords, refusalWords } from './handOverWords.ts';

/**
 * The type below derives from this list and actionOf checks against it, so a new action has to be
 * added here to be understood.
 */
export const HAND_OVER_ACTIONS = ['bring', 'keep', 'later', 'again', 'quit', 'force'] as const;
export type HandOverAction = (typeof HAND_OVER_ACTIONS)[number];

export interface FolderSummary {
  readonly path: string;
  /**
   * Milliseconds since 1970; undefined is told as never opened.
   */
  readonly lastOpened?: number | undefined;
}

export type HandOverView =
  | { readonly kind: 'ask'; readonly from: FolderSummary; readonly to: FolderSummary }
  | { readonly kind: 'stopping' }
  | { readonly kind: 'wont-stop' }
  | {
      readonly kind: 'working';
      readonly progress: MoveProgress;
      readonly clock: MoveClock;
      /** The person quit, and the move is stopping. */
      readonly isQuitting?: boolean;
    }
  | { readonly kind: 'refused'; readonly refusal: MoveRefusal };

/** Where a press leads. Nothing is ever loaded from there. */
export const HAND_OVER_ADDRESS = 'https://hand-over.invalid/';
/**
 * Shared by the buttons' name and actionOf, which must agree.
 */
const ACTION_FIELD = 'do';

/** What the person pressed, or nothing for an address that is no answer. */
export function actionOf(address: string): HandOverAction | undefined {
  if (!address.startsWith(HAND_OVER_ADDRESS)) return undefined;
  // Behind that prefix only path, query and fragment can follow, so the parsing doesn't throw.
  const action = new URL(address).searchParams.get(ACTION_FIELD);
  // Gives the list's own member: do=force answers force, while an unknown or missing value answers
  // undefined.
  return HAND_OVER_ACTIONS.find((one) => one === action);
}

/** The whole page of a view. While the move works, the page asks for its live part by itself. */
export function handOverPage(view: HandOverView, names: HandOverNames, language: string): string {
  // Body and html stay unclosed, which HTML allows, so the script can simply follow the body.
  return `<!doctype html><html lang="${language}"><meta charset="utf-8"><title>${escaped(names.to)}</title>
<style>${HAND_OVER_CSS}</style><body>${handOverBody(view, names)}${view.kind === 'working' ? FOLLOW : ''}`;
}

/**
 * There is no default case: under strict null checks a new kind without a case here fails to
 * compile.
 */
export function handOverBody(view: HandOverView, names: HandOverNames): string {
  switch (view.kind) {
    case 'ask':
      // The first button gets the focus, so the order decides what the Enter key presses.
      return page(
        handoverAskTitle(names),
        `<p>${escaped(handoverAskText(names))}</p><dl>${summary(names.from, view.from)}${summary(names.to, view.to)}</dl>`,
        [
          ['bring', handoverBring(names)],
          ['keep', handoverKeep(names)],
          ['later', handoverLater()],
        ],
      );
    case 'stopping':
      return page(handoverStoppingTitle(names), `<p>${escaped(handoverStoppingText(names))}</p>`);
    case 'wont-stop':
      return page(handoverWontStopTitle(names), `<p>${escaped(handoverWontStopText())}</p>`, [
        ['force', handoverStopNow()],
        ['quit', handoverQuit()],
      ]);
    case 'working':
      // The script replaces only what lies inside the live element. The form stands outside it, so
      // the quit button is not redrawn under the pointer.
      return page(
        handoverWorkingTitle(names),
        `<div id="live" aria-live="polite">${liveBody(view, names)}</div>`,
        [['quit', handoverQuit()]],
        // A press meant for something else must not stop it.
        'unfocused',
      );
    case 'refused': {
      const { title, text, again } = refusalWords(view.refusal, names);
      // Where a second try isn't offered, quit comes first and so takes the focus.
      return page(title, `<p>${escaped(text)}</p>`, [
        ...(again ? ([['again', handoverAgain()]] as const) : []),
        ['quit', handoverQuit()],
      ]);
    }
  }
}

const STEPS = {
  copying: handoverCopying,
  verifying: handoverVerifying,
  finishing: handoverFinishing,
} as const;

/** What changes while the move works. */
export function liveBody(
  { progress, clock, isQuitting }: Extract<HandOverView, { readonly kind: 'working' }>,
  names: HandOverNames,
): string {
  const { phase, done, total } = progress;
  // Goes before any phase, and its class hides the form, so nobody can quit twice.
  if (isQuitting) return `<p class="last">${escaped(handoverQuitting(names))}</p>`;
  const step = `<h2>${escaped(STEPS[phase]())}</h2>`;
  // From here on nothing can be stopped any more.
  if (phase === 'finishing') return `${step}<progress class="last"></progress>`;
  // A max of 0 isn't valid for a progress element, so a total of 0 is drawn as 0 of 1, an empty
  // bar.
  return `${step}<progress value="${done}" max="${Math.max(1, total)}"></progress>
<p class="figures">${escaped(progressWords(progress, clock))}</p><p>${escaped(handoverQuitLine(names))}</p>`;
}

function page(
  title: string,
  body: string,
  buttons: readonly (readonly [HandOverAction, string])[] = [],
  focus: 'first' | 'unfocused' = 'first',
): string {
  const drawn = buttons.map(([action, label], place) => {
    // The style sheet picks out the main button by this attribute as well, so an unfocused page
    // has no accented one.
    const first = place === 0 && focus === 'first' ? ' autofocus' : '';
    return `<button name="${ACTION_FIELD}" value="${action}"${first}>${escaped(label)}</button>`;
  });
  // A form without a method sends the pressed button as the query, such as ?do=keep. Without
  // buttons there is no form, and the page can't be answered.
  const form =
    drawn.length === 0 ? '' : `<form id="leave" action="${HAND_OVER_ADDRESS}">${drawn.join('')}</form>`;
  return `<main><h1>${escaped(title)}</h1>${body}${form}</main>`;
}

function summary(name: string, { path, lastOpened }: FolderSummary): string {
  const time = lastOpened === undefined ? undefined : formatDateTime(lastOpened);
  // The time is looked for in its escaped form, because the sentence around it is escaped already.
  // The replacement is a function, so a dollar sign in the text keeps its plain meaning.
  const opened =
    time === undefined
      ? escaped(handoverNeverOpened())
      : escaped(handoverLastOpened({ time })).replace(escaped(time), (told) => `<time>${told}</time>`);
  return `<div><dt>${escaped(name)}</dt><dd>${escaped(path)}</dd><dd>${opened}</dd></div>`;
}

/**
 * Turns < into &#60; and so on. Single quotes stay, so an attribute that holds such text needs
 * double quotes.
 */
function escaped(text: string): string {
  return text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
}

const PROGRESS_EVERY_MS = 250;
/** The address of the page's live part, beside the page itself. */
export const LIVE_PART = 'live';

/**
 * The relative address resolves beside the page's own. A failed or refused fetch leaves the last
 * part standing, and an unchanged part isn't written again.
 */
const FOLLOW = `<script>setInterval(async () => {
  const live = await fetch('${LIVE_PART}').then((answer) => answer.ok && answer.text(), () => false);
  const part = document.getElementById('live');
  if (live !== false && part.innerHTML !== live) part.innerHTML = live;
}, ${PROGRESS_EVERY_MS});</script>`;

/**
 * A color variable used in the style sheet below has to be listed here, or it has no value on the
 * page.
 */
const TOKENS = ['--bg-1', '--bg-3', '--line-2', '--fg-1', '--fg-2', '--accent', '--on-accent'] as const;

function colors(base: Base): string {
  return `:root { color-scheme: ${base}; ${TOKENS.map((name) => `${name}: ${BASE_TOKENS[base][name]};`).join(' ')} }`;
}

/**
 * Dark colors hold unless the light query matches; it sets the same variables on :root and wins
 * only by coming later. The form is hidden by visibility, which keeps its room, so the page
 * doesn't jump.
 */
export const HAND_OVER_CSS = `${colors('dark')}
@media (prefers-color-scheme: light) { ${colors('light')} }
body { display: grid; min-height: 100vh; margin: 0; background: var(--bg-1); color: var(--fg-1);
  font: 15px/1.5 system-ui, sans-serif; }
main { box-sizing: border-box; width: min(100%, 600px); margin: auto; padding: 32px; overflow-wrap: anywhere; }
h1 { margin: 0 0 12px; font-size: 21px; line-height: 1.3; }
h2 { margin: 0 0 8px; font-size: 15px; }
p { margin: 8px 0; color: var(--fg-2); }
.figures { font-variant-numeric: tabular-nums; }
progress { width: 100%; height: 8px; accent-color: var(--accent); }
dl { display: grid; gap: 10px; margin: 16px 0 0; }
dl div { padding: 10px 14px; border: 1px solid var(--line-2); border-radius: 10px; }
dt { font-weight: 600; }
dd { margin: 0; color: var(--fg-2); font-size: 13px; }
time { font-family: ui-monospace, monospace; }
form { display: flex; flex-wrap: wrap; gap: 10px; padding-top: 20px; }
main:has(.last) form { visibility: hidden; }
button { padding: 7px 16px; border: 1px solid var(--line-2); border-radius: 10px; background: var(--bg-3);
  color: var(--fg-1); font: inherit; cursor: pointer; }
button[autofocus] { border-color: var(--accent); background: var(--accent); color: var(--on-accent); font-weight: 600; }
button:focus-visible { outline: 2px solid var(--fg-1); outline-offset: 2px; }`;
