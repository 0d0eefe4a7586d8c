import type { Card, CardWidth } from '../../shared/cards/card.ts';
import { childrenOf, type HtmlNode, isElement, parseHtml, textOf } from '../../shared/common/html.ts';

/** The most characters that still read well in the narrow card. */
const SHORT_NOTE_MAX_CHARS = 600;
/** What wants the usual width, however few words stand beside it. */
const WIDE: ReadonlySet<string> = new Set(
  'audio canvas figure iframe img pre script style svg table video'.split(' '),
);

/** The narrow width for a short note; none, which is the usual one, for a long body or one that shows a figure. */
export function hostCardWidth({ body }: Pick<Card, 'body'>): CardWidth | undefined {
  const nodes = parseHtml(body);
  const isShort = charactersIn(nodes) <= SHORT_NOTE_MAX_CHARS;
  return isShort && !nodes.some(holdsWide) ? 'regular' : undefined;
}

function charactersIn(nodes: readonly HtmlNode[]): number {
  return nodes.reduce((sum, node) => sum + (textOf(node)?.length ?? charactersIn(childrenOf(node))), 0);
}

function holdsWide(node: HtmlNode): boolean {
  return isElement(node) && (WIDE.has(node.tagName) || childrenOf(node).some(holdsWide));
}
