/*
 * Lets a person point at parts or words of the document while the window has pointing switched on,
 * and marks what the notes are on. An `annotation` message sets the shared state; the listeners
 * then turn presses and keys into targets, which go back to the window as `pointed`. A press is
 * remembered when it begins, and the later events measure from it: one that moved selects words,
 * one that stayed still picks a part. Targets hold part numbers and character counts instead of
 * nodes, so `wordsRange` can find them again after the nodes have changed.
 */
import type { NoteTarget } from '../../../../shared/cardMarkup/notePlacement.ts';
import { hookAttribute, hookClass } from '../../../../shared/codeNames.ts';
import { cutText } from '../../../../shared/common/cutText.ts';
import { setLight } from '../../common/foundLights.ts';
import { shownText } from '../../common/shownText.ts';
import { POINTED_EXCERPT_MAX_CHARS } from '../limits.ts';
import type { PointedTarget, WindowMessageOf } from '../messages.ts';
import { DOCUMENT_ID, hear, tell } from './channel.ts';
import { focusOn } from './keyboard.ts';

const TARGET = hookAttribute('target');
const NOTED = hookAttribute('noted');
const POINTING = hookAttribute('pointing');
const PARTS = `[${TARGET}]`;
/** What would do something of its own at a press. */
const CONTROLS = 'a, button, input, select, textarea, summary, video, audio';
/** A press that moves further marks words. */
const STILL_PX = 4;
const STEPS: Readonly<Record<string, 1 | -1>> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 };

let isPointing = false;
/**
 * Kept from the last message so that `markAgain` can be called by itself when the document's nodes
 * have changed.
 */
let marks: Pick<WindowMessageOf<'annotation'>, 'queued' | 'current'> = { queued: [] };
let pressed: { readonly x: number; readonly y: number } | undefined;

hear('annotation', ({ document: of, mode, queued, current, focus, clear }) => {
  // A message meant for another document must not change the state of this one.
  if (of !== DOCUMENT_ID) return;
  isPointing = mode;
  document.documentElement.toggleAttribute(POINTING, mode);
  marks = { queued, ...(current && { current }) };
  if (clear) getSelection()?.removeAllRanges();
  const first = focus ? partsShown()[0] : undefined;
  if (first) takeKeyboard(first);
  markAgain();
});

/** Marks what the notes are on, once more where its words stand in other nodes since. */
export function markAgain(): void {
  for (const part of document.querySelectorAll(`[${NOTED}]`)) part.removeAttribute(NOTED);
  const { queued, current } = marks;
  // Targets without a range drop out here: whole parts, which are marked by attribute below, and
  // words that can no longer be found.
  setLight(
    hookClass('note'),
    queued.flatMap((target) => wordsRange(target) ?? []),
    2,
  );
  setLight(
    hookClass('note-current'),
    [current && wordsRange(current)].filter((range) => range !== undefined),
    3,
  );
  for (const { start, span } of queued) if (!span) partAt(start)?.setAttribute(NOTED, 'queued');
  // Set after the queued ones, so a part that is both ends up as `current`.
  if (current && !current.span) partAt(current.start)?.setAttribute(NOTED, 'current');
}

/** Nothing in the document hears a press of someone who points. */
function take(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

addEventListener(
  'mousedown',
  (event) => {
    // Events made by a script are not trusted and pass by, so the document can't point in the
    // person's name.
    if (!isPointing || !event.isTrusted) return;
    pressed = event;
    event.stopImmediatePropagation();
    // Only controls lose their default. Elsewhere it has to go on, because it is what starts a
    // selection of words.
    if (event.target instanceof Element && event.target.closest(CONTROLS)) event.preventDefault();
  },
  true,
);
addEventListener(
  'mouseup',
  (event) => {
    // With a limit of 4 pixels, a move of 3 across and 4 down measures 5 and counts as marking
    // words; 2 and 3 measures about 3.6 and is left to the click.
    if (!isPointing || !event.isTrusted || !movedFrom(pressed, event)) return;
    event.stopImmediatePropagation();
    const words = getSelection();
    const range = words && !words.isCollapsed ? words.getRangeAt(0) : undefined;
    // Words on lines of their own don't run together.
    const target = range && wordsPointedAt(range, String(words));
    if (target) tellPointed(target, range.getBoundingClientRect(), true);
  },
  true,
);
addEventListener(
  'click',
  (event) => {
    if (!isPointing || !event.isTrusted) return;
    // Taken before the checks below, so that a link is not followed even when the click ends a
    // selection or hits no part.
    take(event);
    const part = event.target instanceof Element ? event.target.closest(PARTS) : null;
    if (!part || movedFrom(pressed, event)) return;
    getSelection()?.removeAllRanges();
    pointAt(part);
  },
  true,
);
addEventListener(
  'keydown',
  (event) => {
    if (!isPointing || !event.isTrusted || event.altKey || event.ctrlKey || event.metaKey) return;
    const focused = document.activeElement?.closest<HTMLElement>(PARTS);
    const step = STEPS[event.key];
    if (step) {
      take(event);
      const parts = partsShown();
      // With no part focused the index is -1, so a step forward gives 0, the first part, and a
      // step back gives none. There is no wrapping at either end.
      const next = parts[(focused ? parts.indexOf(focused) : -1) + step];
      if (next) takeKeyboard(next);
    } else if (focused && (event.key === 'Enter' || event.key === ' ')) {
      take(event);
      // A key held down is still kept from the document, but points only once.
      if (!event.repeat) pointAt(focused);
    }
  },
  true,
);

function movedFrom(start: typeof pressed, { clientX, clientY }: MouseEvent): boolean {
  return start !== undefined && Math.hypot(clientX - start.x, clientY - start.y) > STILL_PX;
}

function partsShown(): readonly HTMLElement[] {
  return [...document.querySelectorAll<HTMLElement>(PARTS)].filter((part) => part.checkVisibility());
}

function takeKeyboard(part: HTMLElement): void {
  // -1 lets a script focus the part without adding a Tab stop; a `tabindex` that the part already
  // has is kept.
  if (!part.hasAttribute('tabindex')) part.tabIndex = -1;
  part.scrollIntoView({ block: 'nearest' });
  focusOn(part);
}

function pointAt(part: Element): void {
  tellPointed({ start: startOf(part), excerpt: wordsOf(part) }, part.getBoundingClientRect(), false);
}

function tellPointed(target: PointedTarget, box: DOMRect, words: boolean): void {
  const { top, right, bottom, left } = box;
  // White space is squeezed before the cut, so that line breaks and indents don't use up the
  // limit.
  const excerpt = cutText(target.excerpt.replace(/\s+/g, ' ').trim(), POINTED_EXCERPT_MAX_CHARS);
  const place = { top, right, bottom, left, width: innerWidth };
  tell({ type: 'pointed', target: { ...target, excerpt }, place, words });
}

function wordsOf(part: Element): string {
  const words = shownText(part).text;
  const named = part.querySelector('img')?.alt ?? part.getAttribute('alt') ?? part.getAttribute('aria-label');
  return words.trim() === '' ? (named ?? '') : words;
}

/** Selected words by their places in the parts where they begin and end. Words between parts belong to none. */
function wordsPointedAt(range: Range, excerpt: string): PointedTarget | undefined {
  const parts = [...document.querySelectorAll(PARTS)].filter((part) => range.intersectsNode(part));
  const first = partOf(range.startContainer) ?? parts[0];
  const reached = partOf(range.endContainer) ?? parts.at(-1);
  if (!first || !reached) return undefined;
  // A selection that begins outside its first part counts from that part's start, and one that
  // ends outside its last part runs to that part's end.
  const from = first.contains(range.startContainer) ? charactersTo(first, range, 'start') : 0;
  const to = reached.contains(range.endContainer) ? charactersTo(reached, range, 'end') : lengthOf(reached);
  // Three clicks select a paragraph up to the beginning of the next one.
  const isBefore = to === 0 && reached !== first;
  // If a first paragraph of 12 characters is selected up to offset 0 of the second, `to` is 0 and
  // the selection falls back to the first, giving a span from 0 to 12.
  const last = isBefore ? (parts[parts.indexOf(reached) - 1] ?? first) : reached;
  const span = { from, to: isBefore ? lengthOf(last) : to };
  // Nothing is selected within the part, so there is nothing to point at.
  if (last === first && span.to <= span.from) return undefined;
  return {
    start: startOf(first),
    excerpt,
    span: last === first ? span : { ...span, endPart: startOf(last) },
  };
}

function partOf(node: Node): Element | null {
  return (node instanceof Element ? node : node.parentElement)?.closest(PARTS) ?? null;
}

function startOf(part: Element): number {
  return Number(part.getAttribute(TARGET));
}

function partAt(start: number): Element | null {
  return document.querySelector(`[${TARGET}="${start}"]`);
}

/** Characters are counted, and not nodes: links of tasks' keys split these. */
function charactersTo(part: Element, range: Range, end: 'start' | 'end'): number {
  const before = document.createRange();
  before.setStart(part, 0);
  if (end === 'start') before.setEnd(range.startContainer, range.startOffset);
  else before.setEnd(range.endContainer, range.endOffset);
  // A range's string joins its text nodes, which is the same text that `placeIn` walks. Both must
  // count alike, or a stored span would land on other words.
  return before.toString().length;
}

function lengthOf(part: Element): number {
  return part.textContent?.length ?? 0;
}

/** The place of a target's words in the document now; nothing for a whole part. */
export function wordsRange({ start, span }: Pick<NoteTarget, 'start' | 'span'>): Range | undefined {
  const first = span && partAt(start);
  const last = span?.endPart === undefined ? first : partAt(span.endPart);
  const from = first && placeIn(first, span.from);
  const to = last && span && placeIn(last, span.to);
  if (!from || !to) return undefined;
  const range = document.createRange();
  range.setStart(from.node, from.offset);
  range.setEnd(to.node, to.offset);
  return range;
}

function placeIn(
  part: Element,
  characters: number,
): { readonly node: Text; readonly offset: number } | undefined {
  // For 7 characters in text nodes of 5 and 6, the first leaves 2 and the place is offset 2 in the
  // second. Exactly 5 stays at the end of the first node.
  let left = characters;
  const texts = document.createTreeWalker(part, NodeFilter.SHOW_TEXT);
  for (let node = texts.nextNode(); node instanceof Text; node = texts.nextNode()) {
    if (left <= node.length) return { node, offset: left };
    left -= node.length;
  }
  // The part has less text than the target counts on, so `wordsRange` gives no range and the words
  // go unmarked.
  return undefined;
}
