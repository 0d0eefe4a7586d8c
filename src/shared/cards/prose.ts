/*
 * Reduces a card body's HTML to passages of plain text and gives the first. Loose text and inline
 * elements gather in one run, which a block, heading or container ends; headings add nothing, and
 * containers are walked in turn.
 */
import { childrenOf, contentOf, type HtmlNode, isElement, parseHtml, textOf } from '../common/html.ts';

const INLINE = setOf(
  'a abbr b bdi bdo br cite code data del dfn em i ins kbd mark q s samp small span strong sub sup time u var wbr',
);
const BLOCK = setOf('blockquote dd dt figcaption li p pre td th');
const HEADING = /^h[1-6]$/;
const NEVER_SHOWN = setOf('head noscript script style template title');

/** The first words that a card's body says in a sentence, without markup; nothing for a body without any. */
export function firstProse(body: string): string | undefined {
  return passagesIn(parseHtml(body))[0];
}

function passagesIn(nodes: readonly HtmlNode[]): readonly string[] {
  const passages: string[] = [];
  let run = '';
  const add = (words: string) => {
    const passage = words.replace(/\s+/g, ' ').trim();
    // Whitespace alone makes no passage, so a body without words gives undefined.
    if (passage !== '') passages.push(passage);
  };
  const endRun = () => {
    add(run);
    run = '';
  };
  for (const node of nodes) {
    const name = isElement(node) ? node.tagName : undefined;
    const text = textOf(node);
    // The space before an inline element keeps words apart: "One", a br and "two" read "One two".
    if (text !== undefined) run += text;
    else if (name === undefined || NEVER_SHOWN.has(name)) continue;
    else if (INLINE.has(name)) run += ` ${shownText(node)}`;
    else {
      // Text ahead of the element goes in first, which keeps passages in document order.
      endRun();
      if (BLOCK.has(name)) add(shownText(node));
      else if (!HEADING.test(name)) passages.push(...passagesIn(childrenOf(node)));
    }
  }
  // Text after the last block has no element to end it.
  endRun();
  return passages;
}

/**
 * Checks again at each depth, since a block's or inline element's descendants are not walked by
 * passagesIn.
 */
function shownText(node: HtmlNode): string {
  if (isElement(node) && NEVER_SHOWN.has(node.tagName)) return '';
  return isElement(node) ? childrenOf(node).map(shownText).join('') : contentOf(node);
}

function setOf(names: string): ReadonlySet<string> {
  return new Set(names.split(' '));
}
