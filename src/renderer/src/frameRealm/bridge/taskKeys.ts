import { hookAttribute, hookSelector } from '../../../../shared/codeNames.ts';
import { taskKeysIn } from '../../../../shared/words/taskKeys.ts';
import { LINKED_KEYS_MAX, TASK_KEY_MAX_CHARS } from '../limits.ts';
import { markAgain } from './annotation.ts';
import { hear, tell } from './channel.ts';
import { lightAgain } from './find.ts';

/** More links than that in one document help nobody find anything. */
const LINKS_MAX = 1_000;
/** How long words may stand before their keys are looked up: a script can change them with every frame. */
const PAUSE_MS = 250;
/** Where a key is no running text, or a press on it means something else already. */
const UNLINKED = `a, button, select, textarea, script, style, template, svg, canvas, [contenteditable], ${hookSelector('preview')}`;
const TASK = hookAttribute('task');
const LIT = hookAttribute('lit');

const named = new Set<string>();
const linked = new Set<string>();
let count = 0;

/** Tells the window which keys the document names, now and when its words change, and links those that it says are tasks. */
export function followTaskKeys(): void {
  let isWaiting = false;
  const changes = new MutationObserver(() => {
    if (isWaiting) return;
    isWaiting = true;
    setTimeout(() => {
      isWaiting = false;
      look();
    }, PAUSE_MS);
  });
  const look = () => {
    nameKeys();
    link();
    // What it changed itself needs no second look.
    changes.takeRecords();
  };
  changes.observe(document.body, { childList: true, subtree: true, characterData: true });
  hear('task-keys', ({ keys }) => {
    for (const key of keys) linked.add(key);
    look();
  });
  nameKeys();
}

/** Only what is new is worth a word: what was linked no longer stands in plain text. */
function nameKeys(): void {
  const before = named.size;
  for (const text of texts()) {
    for (const { key } of taskKeysIn(text.data)) {
      if (named.size === LINKED_KEYS_MAX) break;
      if (key.length <= TASK_KEY_MAX_CHARS) named.add(key);
    }
  }
  if (named.size > before) tell({ type: 'task-keys', keys: [...named] });
}

function link(): void {
  if (linked.size === 0) return;
  const before = count;
  for (const text of [...texts()]) {
    const places = taskKeysIn(text.data).filter(({ key }) => linked.has(key));
    const taken = places.slice(0, Math.max(0, LINKS_MAX - count));
    if (taken.length === 0) continue;
    count += taken.length;
    let from = 0;
    const parts = taken.flatMap(({ key, at }) => {
      const words = text.data.slice(from, at);
      from = at + key.length;
      return [words, linkTo(key)];
    });
    text.replaceWith(...parts, text.data.slice(from));
  }
  if (count === before) return;
  lightAgain();
  markAgain();
}

function linkTo(key: string): HTMLElement {
  const made = document.createElement('a');
  made.setAttribute(TASK, key);
  made.setAttribute('role', 'link');
  made.tabIndex = 0;
  made.textContent = key;
  return made;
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

/** The link that the person did something with. A script's events do nothing, nor does a link to no task. */
function linkOf({ isTrusted, target }: Event): HTMLElement | undefined {
  const found = isTrusted && target instanceof Element ? target.closest<HTMLElement>(`a[${TASK}]`) : null;
  return found && linked.has(keyOf(found)) ? found : undefined;
}

function keyOf(link: HTMLElement): string {
  return link.getAttribute(TASK) ?? '';
}

function open(event: Event): void {
  const pressed = linkOf(event);
  if (!pressed) return;
  event.preventDefault();
  tell({ type: 'task', gesture: 'open', key: keyOf(pressed) });
}

addEventListener('click', open, true);
addEventListener(
  'keydown',
  (event) => {
    if (event.key === 'Enter' && !event.repeat) open(event);
  },
  true,
);
addEventListener('pointerover', (event) => {
  const rested = event.pointerType === 'touch' ? undefined : linkOf(event);
  if (!rested || rested.hasAttribute(LIT)) return;
  rested.setAttribute(LIT, '');
  const { top, right, bottom, left } = rested.getBoundingClientRect();
  const place = { top, right, bottom, left, width: innerWidth };
  tell({ type: 'task', gesture: 'rest', key: keyOf(rested), place });
});
addEventListener('pointerout', (event) => {
  const left = linkOf(event);
  if (!left?.hasAttribute(LIT) || (event.relatedTarget instanceof Node && left.contains(event.relatedTarget)))
    return;
  left.removeAttribute(LIT);
  tell({ type: 'task', gesture: 'leave', key: keyOf(left) });
});
