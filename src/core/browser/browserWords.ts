/*
 * Puts what happens to a task's browser into English, for the crewmate that commands it and for
 * the captain. The functions keep no state and only build text from their arguments. Some give
 * whole sentences, others a clause without a full stop that the caller has to complete, so a
 * change of wording must keep the grammar that its callers rely on. Where an ending needs no
 * words, the answer is undefined.
 */
import { browserCommand } from '../../shared/browser/browserCommand.ts';
import type { HostDownload } from '../../shared/browser/engine.ts';
import type { TaskBrowserStop } from '../../shared/browser/taskBrowser.ts';

/** The words of this computer, inside a sentence and at its start. */
export interface PlaceWords {
  readonly inside: string;
  readonly start: string;
}

export const HERE: PlaceWords = { inside: 'this computer', start: 'This computer' };

/**
 * The index is the number itself, from 0 to 9, capitalised because it begins the sentence. Larger
 * counts are written in digits.
 */
const NUMBER_WORDS = ['Zero', 'One', 'Two', 'Three', 'Four', 'Five', 'Six', 'Seven', 'Eight', 'Nine'];
/**
 * The index is the page's place, counted from 1, so the slot at 0 only fills the gap.
 */
const PAGE_WORDS = ['', 'first', 'second', 'third', 'fourth', 'fifth', 'sixth', 'seventh', 'eighth'];

export const NO_BROWSER = 'No browser is open for this task.';

/**
 * A count of 1 gives "One task browser is already open on this computer", and 12 gives "12 task
 * browsers are already open on this computer".
 */
export function allOpenWords(count: number, { inside }: PlaceWords): string {
  const browsers = count === 1 ? 'task browser is' : 'task browsers are';
  return `${NUMBER_WORDS[count] ?? count} ${browsers} already open on ${inside}`;
}

/**
 * From the ninth page on there is no ordinal, and the sentence says "a new page" instead.
 */
function pageWord(place: number): string {
  return PAGE_WORDS[place] ?? 'new';
}

/** How a browser ended, as the crewmate's next command and the answer of its next browser tell it. */
export function stopWords(stop: TaskBrowserStop, goneReason: string): string | undefined {
  // These are predicates, so the caller has to supply the subject. The reason is used for 'gone'
  // alone.
  if (stop === 'captain') return 'was stopped by the captain';
  if (stop === 'idle') return 'was stopped after 30 minutes unused';
  return stop === 'gone' ? `stopped working (${goneReason})` : undefined;
}

/** The captain's line of it. What the crewmate or the task's end did needs none. */
export function stopNote(stop: TaskBrowserStop): string | undefined {
  // These clauses speak to the captain as "you" and bring their own subject, unlike the words for
  // the crewmate.
  if (stop === 'captain') return 'you stopped its browser';
  if (stop === 'idle') return 'its browser stopped after 30 minutes unused';
  return stop === 'gone' ? 'its browser stopped working and was closed' : undefined;
}

/** A site opened a page of its own, which is selected. */
export function openedWords(place: number, site: string): string {
  // For place 2 and shop.example the sentence begins "The page opened a second page at
  // shop.example, page 2".
  const at = site === '' ? '' : ` at ${site}`;
  return (
    `The page opened a ${pageWord(place)} page${at}, page ${place}, and your commands act on it now. ` +
    `${browserCommand('selectpage 1')} goes back to the first page; ${browserCommand(`closepage ${place}`)} closes this one.`
  );
}

export function passkeyWords(site: string): string {
  return (
    `${site}: it asked for a passkey, which this browser does not have, so it told the site at once that none is available. ` +
    "Look on the page for another way, such as a password or a code; a sign-in is still the captain's to make (emit_card browser_handoff)."
  );
}

/** Why a request of a page never left, or came to nothing. */
export function refusalWords(site: string, kind: string): string {
  // An unlisted kind still gives a sentence: 'quota' would read "it was refused (quota)". The
  // table stands further down, which works because it is read only when this is called, after the
  // module has loaded.
  return `${site}: ${REFUSALS[kind] ?? `it was refused (${kind})`}.`;
}

/**
 * Each text follows "site: " and gets its full stop from refusalWords, so it starts in lower case
 * and ends without one.
 */
const REFUSALS: Readonly<Record<string, string>> = {
  'unopened-port': `a port of this computer that your browser has not opened yet, so the request was refused. If it is your own, ${browserCommand('open')} its address once; after that your pages reach it`,
  'others-port': "another task's program answers there now, so the request was refused",
  'plain-http': 'a request over plain http, which only a private site the captain allowed may get',
  'private-address': "an address in a private network, which task browsers don't reach",
  'no-website': 'a request that is none for a website was refused',
  'sign-in-box': "it asked for a sign-in in the browser's own box, which was refused",
  private: "it lies in a private network, which task browsers don't reach",
  unresolved: 'its name has no address',
  unreachable: 'nothing answered there',
};

export function dialogWords(dialog: string): string {
  return `The page opened a dialog, which was dismissed at once: ${dialog}`;
}

export function downloadWords({ state, name, bytes }: HostDownload): string {
  // Any state but 'completed' counts as broken off, and the bytes are then what had arrived by
  // that time.
  return state === 'completed'
    ? `The page saved ${name} (${bytes} bytes) in your evidence folder.`
    : `The download of ${name} broke off after ${bytes} bytes.`;
}
