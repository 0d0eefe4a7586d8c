/*
 * Finds what may be task keys in the document's words and tells the window, which answers with the
 * ones to link. Those join `linked`, and the words are looked through again. A press, a rest of
 * the pointer and its leaving go to the window as `task` messages.
 */
import { hookAttribute } from '../../../../shared/codeNames.ts';
import { taskKeysIn } from '../../../../shared/words/taskKeys.ts';
import { LINKED_KEYS_MAX, TASK_KEY_MAX_CHARS } from '../limits.ts';
import { hear, tell } from './channel.ts';
import { linkNames, linkUnder, namedLink, onLinkPress } from './namedLinks.ts';

const TASK = hookAttribute('task');
const LIT = hookAttribute('lit');

const linked = new Set<string>();

const look = linkNames({
  placesIn: (text) =>
    taskKeysIn(text).flatMap(({ key, at }) => (key.length <= TASK_KEY_MAX_CHARS ? { name: key, at } : [])),
  max: LINKED_KEYS_MAX,
  tellNames: (keys) => tell({ type: 'task-keys', keys }),
  isLink: (key) => linked.has(key),
  linkTo: (key) => namedLink(TASK, key),
});
hear('task-keys', ({ keys }) => {
  for (const key of keys) linked.add(key);
  look();
});

function linkOf(event: Event): HTMLElement | undefined {
  const found = linkUnder(event, TASK);
  // An element that carries the attribute with a key the window hasn't confirmed counts as no
  // link.
  return found && linked.has(keyOf(found)) ? found : undefined;
}

function keyOf(link: HTMLElement): string {
  return link.getAttribute(TASK) ?? '';
}

onLinkPress((event) => {
  const pressed = linkOf(event);
  if (!pressed) return;
  event.preventDefault();
  tell({ type: 'task', gesture: 'open', key: keyOf(pressed) });
});
addEventListener('pointerover', (event) => {
  const rested = event.pointerType === 'touch' ? undefined : linkOf(event);
  // The event comes again for elements inside the link; the mark has one rest told once until the
  // pointer leaves.
  if (!rested || rested.hasAttribute(LIT)) return;
  rested.setAttribute(LIT, '');
  const { top, right, bottom, left } = rested.getBoundingClientRect();
  const place = { top, right, bottom, left, width: innerWidth };
  tell({ type: 'task', gesture: 'rest', key: keyOf(rested), place });
});
addEventListener('pointerout', (event) => {
  const left = linkOf(event);
  // Moving to an element within the link is no leaving; a null target, as at the window's edge,
  // is.
  if (!left?.hasAttribute(LIT) || (event.relatedTarget instanceof Node && left.contains(event.relatedTarget)))
    return;
  left.removeAttribute(LIT);
  tell({ type: 'task', gesture: 'leave', key: keyOf(left) });
});
