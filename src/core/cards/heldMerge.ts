import { z } from 'zod';
import { type CardAction, cardActionSchema, mergeEffectOf } from '../../shared/cards/actions.ts';
import type { Card } from '../../shared/cards/card.ts';
import { hookAttribute, hookAttributes, hookClass, hookValue } from '../../shared/codeNames.ts';
import { elementsIn, type HtmlElement, parseHtml } from '../../shared/common/html.ts';
import { escapeHtmlAttribute } from '../../shared/common/htmlEscape.ts';
import { type PlainMessageName, said, saidMark } from '../../shared/i18n/said.ts';

/*
 * A merge card whose merge can't be clicked now says why at its head, in a line that keeps the buttons held back until
 * they are given back. Only the app writes it: an agent's body loses the line and its mark before it is kept.
 */

export const MERGE_HELD_MARK = hookAttribute('merge-held');

/** Why a merge card offers no merge: its change went on, or the app merges by itself. */
export const HELD_REASONS = [
  'cardMergeBehind',
  'cardMergeNext',
] as const satisfies readonly PlainMessageName[];
export type HeldReason = (typeof HELD_REASONS)[number];

const heldSchema = z.array(cardActionSchema);
const LINE = new RegExp(`^<p class="[^"]*" ${MERGE_HELD_MARK}="[^"]*"><span [^>]*>[^<]*</span></p>`);

export function heldLine(reason: HeldReason, held: readonly CardAction[]): string {
  const mark = `${MERGE_HELD_MARK}="${escapeHtmlAttribute(JSON.stringify(held))}"`;
  return `<p class="${hookClass('muted')}" ${mark}>${saidMark(said(reason))}</p>`;
}

/** What is held back of a card, and why; nothing on one that offers all that it has. */
export function heldMergeOf({
  body,
}: Pick<Card, 'body'>): { readonly reason: HeldReason; readonly actions: readonly CardAction[] } | undefined {
  const [line] = LINE.exec(body) ?? [];
  const [element] = line === undefined ? [] : elementsIn(parseHtml(line));
  const reason = element && reasonIn(element);
  if (!element || !reason) return undefined;
  return { reason, actions: heldSchema.parse(JSON.parse(hookValue(element.attrs, 'merge-held') ?? '')) };
}

/** The card without its merge, and with the reason at its head. Where the app merges, the captain has nothing to choose. */
export function withMergeHeld(card: Card, reason: HeldReason): Card {
  const whole = withMergeBack(card);
  const isHeld = (action: CardAction) => reason === 'cardMergeNext' || mergeEffectOf(action) !== undefined;
  const actions = whole.actions.filter((action) => !isHeld(action));
  return { ...whole, actions, body: heldLine(reason, whole.actions.filter(isHeld)) + whole.body };
}

/** The card with everything that was held back of it. */
export function withMergeBack(card: Card): Card {
  const held = heldMergeOf(card);
  if (held === undefined) return card;
  return { ...card, actions: [...card.actions, ...held.actions], body: card.body.replace(LINE, '') };
}

/** An agent's body without what only the app writes; the agent's own words stay. */
export function withoutHeldMarks(body: string): string {
  const names = hookAttributes('merge-held');
  if (!names.some((name) => body.toLowerCase().includes(name))) return body;
  const cuts = elementsIn(parseHtml(body)).flatMap((element) => {
    const place = element.sourceCodeLocation;
    const marks = names.flatMap((name) => place?.attrs?.[name] ?? []);
    if (place && marks.length > 0 && reasonIn(element)) return [place];
    return marks.map(({ startOffset, endOffset }) => {
      const hasSpace = /\s/.test(body.charAt(startOffset - 1));
      return { startOffset: hasSpace ? startOffset - 1 : startOffset, endOffset };
    });
  });
  let kept = '';
  let from = 0;
  for (const { startOffset, endOffset } of cuts.toSorted(
    (one, other) => one.startOffset - other.startOffset,
  )) {
    if (startOffset < from) continue;
    kept += body.slice(from, startOffset);
    from = endOffset;
  }
  return kept + body.slice(from);
}

/** The reason that an element tells, where it is such a line. */
function reasonIn(element: HtmlElement): HeldReason | undefined {
  const [words, ...others] = elementsIn(element.childNodes);
  const told = words && others.length === 0 ? hookValue(words.attrs, 'said') : undefined;
  return HELD_REASONS.find((reason) => told === JSON.stringify(said(reason)));
}
