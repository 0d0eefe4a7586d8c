/*
 * Turns the ids of knowledge entries in the body's words into links. The ids found go to the
 * window, which answers with the entries that it knows; these fill `linked`, and only then does an
 * id count as a link. A press on such a link sends its id back to the window.
 */
import { hookAttribute } from '../../../../shared/codeNames.ts';
import { knowledgeIdsIn } from '../../../../shared/words/knowledgeIds.ts';
import { LINKED_ENTRIES_MAX } from '../limits.ts';
import type { LinkedEntry } from '../messages.ts';
import { hear, tell } from './channel.ts';
import { linkNames, linkUnder, namedLink, onLinkPress } from './namedLinks.ts';

const ENTRY = hookAttribute('entry');
const STANDING = hookAttribute('standing');
const RETIRED = hookAttribute('retired');

/** The entries of knowledge that the document names, by their ids. */
const linked = new Map<string, LinkedEntry>();

const look = linkNames({
  placesIn: (text) => knowledgeIdsIn(text).map(({ id, at }) => ({ name: id, at })),
  max: LINKED_ENTRIES_MAX,
  tellNames: (ids) => tell({ type: 'entry-ids', ids }),
  isLink: (id) => linked.has(id),
  linkTo: (id) => marked(namedLink(ENTRY, id), linked.get(id)),
});
hear('entries', ({ entries }) => {
  for (const entry of entries) linked.set(entry.id, entry);
  // Links that already stand take on the new label and marks here. The look afterwards makes links
  // of ids still in plain text, so `linked` has to be filled before both.
  for (const link of document.querySelectorAll<HTMLElement>(`a[${ENTRY}]`)) marked(link, entryOf(link));
  look();
});

/** A link reads by what its entry says, and shows how that stands. */
function marked(link: HTMLElement, entry: LinkedEntry | undefined): HTMLElement {
  if (!entry) return link;
  const { label, standing, retired } = entry;
  link.setAttribute('aria-label', label);
  link.title = label;
  for (const [name, value] of [
    [STANDING, standing],
    [RETIRED, retired],
  ] as const) {
    // An entry told again without a value loses the mark that it had, instead of keeping an
    // outdated one.
    if (value === undefined) link.removeAttribute(name);
    else link.setAttribute(name, value);
  }
  return link;
}

function entryOf(link: HTMLElement): LinkedEntry | undefined {
  return linked.get(link.getAttribute(ENTRY) ?? '');
}

onLinkPress((event) => {
  const pressed = linkUnder(event, ENTRY);
  const entry = pressed && entryOf(pressed);
  // A link whose id the window never told keeps its default behaviour.
  if (!entry) return;
  event.preventDefault();
  tell({ type: 'entry', id: entry.id });
});
