import { hookSelector } from '../../../../shared/codeNames.ts';
import { markAgain } from './annotation.ts';
import { lightAgain } from './find.ts';

/** More links than that in one document help nobody find anything. */
const LINKS_MAX = 1_000;
/** How long words may stand before their names are looked up: a script can change them with every frame. */
const PAUSE_MS = 250;
/** Where a name is no running text, or a press on it means something else already. */
const UNLINKED = `a, button, select, textarea, script, style, template, svg, canvas, [contenteditable], ${hookSelector('preview')}`;

/** Names in the document's words that the window can make links, such as the keys of tasks. */
export interface NamedThings {
  readonly placesIn: (text: string) => readonly { readonly name: string; readonly at: number }[];
  /** The most of them that one document names. */
  readonly max: number;
  /** Tells the window all that the document has named by now. */
  readonly tellNames: (names: readonly string[]) => void;
  readonly isLink: (name: string) => boolean;
  readonly linkTo: (name: string) => HTMLElement;
}

interface Followed extends NamedThings {
  readonly named: Set<string>;
}

const followed: Followed[] = [];
let look: (() => void) | undefined;
let count = 0;

/** Links such names once the window says which are links; answers what looks for them again. */
export function linkNames(things: NamedThings): () => void {
  followed.push({ ...things, named: new Set() });
  return () => look?.();
}

/** Tells the window what the document names, now and when its words change. */
export function followNames(): void {
  let isWaiting = false;
  const changes = new MutationObserver(() => {
    if (isWaiting) return;
    isWaiting = true;
    setTimeout(() => {
      isWaiting = false;
      look?.();
    }, PAUSE_MS);
  });
  look = () => {
    for (const things of followed) nameNew(things);
    link();
    // What it changed itself needs no second look.
    changes.takeRecords();
  };
  changes.observe(document.body, { childList: true, subtree: true, characterData: true });
  for (const things of followed) nameNew(things);
}

/** Only what is new is worth a word: what was linked no longer stands in plain text. */
function nameNew({ named, max, placesIn, tellNames }: Followed): void {
  const before = named.size;
  for (const text of texts()) {
    for (const { name } of placesIn(text.data)) {
      if (named.size === max) break;
      named.add(name);
    }
  }
  if (named.size > before) tellNames([...named]);
}

function link(): void {
  const before = count;
  for (const text of [...texts()]) {
    const places = followed
      .flatMap(({ placesIn, isLink, linkTo }) =>
        placesIn(text.data).flatMap((place) => (isLink(place.name) ? { ...place, linkTo } : [])),
      )
      .toSorted((one, other) => one.at - other.at)
      .slice(0, Math.max(0, LINKS_MAX - count));
    if (places.length === 0) continue;
    count += places.length;
    let from = 0;
    const parts = places.flatMap(({ name, at, linkTo }) => {
      const words = text.data.slice(from, at);
      from = at + name.length;
      return [words, linkTo(name)];
    });
    text.replaceWith(...parts, text.data.slice(from));
  }
  if (count === before) return;
  lightAgain();
  markAgain();
}

function* texts(): Generator<Text> {
  const nodes = document.createTreeWalker(
    document.body,
    NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT,
    (node) =>
      node instanceof Element
        ? node.matches(UNLINKED)
          ? NodeFilter.FILTER_REJECT
          : NodeFilter.FILTER_SKIP
        : NodeFilter.FILTER_ACCEPT,
  );
  for (let node = nodes.nextNode(); node; node = nodes.nextNode()) if (node instanceof Text) yield node;
}

/** A link in running text that the person can reach with the pointer and the keyboard. */
export function namedLink(attribute: string, name: string): HTMLElement {
  const made = document.createElement('a');
  made.setAttribute(attribute, name);
  made.setAttribute('role', 'link');
  made.tabIndex = 0;
  made.textContent = name;
  return made;
}

/** The link of that kind that the person did something with. A script's events do nothing. */
export function linkUnder({ isTrusted, target }: Event, attribute: string): HTMLElement | undefined {
  const found = isTrusted && target instanceof Element && target.closest<HTMLElement>(`a[${attribute}]`);
  return found || undefined;
}

/** Hears the person press links, with the pointer or with Enter. */
export function onLinkPress(press: (event: Event) => void): void {
  addEventListener('click', press, true);
  addEventListener(
    'keydown',
    (event) => {
      if (event.key === 'Enter' && !event.repeat) press(event);
    },
    true,
  );
}
