import type { CardPicture } from '../cards/card.ts';
import { childrenOf, type HtmlElement, type HtmlNode, isElement, parseHtml, textOf } from '../common/html.ts';
import { keyOf, NON_COPY } from './partKey.ts';
import { CARD_PICTURE_HOST, servedNameIn } from './servedFiles.ts';

/** A part of a card's body that the captain can be led to. */
export interface NavigationPart {
  readonly kind: 'heading' | 'paragraph' | 'item' | 'figure' | 'picture';
  /** Where it starts in the body. */
  readonly start: number;
  /** What it is known by across revisions. */
  readonly key: string;
  /** The words of a heading. */
  readonly heading?: string;
  /** The `id` that a heading keeps when it is renamed. */
  readonly id?: string;
}

const KINDS: Readonly<Record<string, NavigationPart['kind']>> = {
  p: 'paragraph',
  pre: 'paragraph',
  tr: 'paragraph',
  dt: 'paragraph',
  dd: 'paragraph',
  summary: 'paragraph',
  figcaption: 'paragraph',
  caption: 'paragraph',
  label: 'paragraph',
  button: 'paragraph',
  input: 'paragraph',
  select: 'paragraph',
  textarea: 'paragraph',
  li: 'item',
  figure: 'figure',
  svg: 'figure',
  canvas: 'figure',
  video: 'figure',
  audio: 'figure',
  img: 'picture',
};
const HEADING = /^h[1-6]$/;
const LISTS: ReadonlySet<string> = new Set(['ul', 'ol']);
/** Elements that run on within a line of text. */
const INLINE = new Set(
  'a abbr b bdi bdo br cite code data del dfn em i ins kbd mark q s samp small span strong sub sup time u var wbr'.split(
    ' ',
  ),
);

type Pictures = readonly Pick<CardPicture, 'id' | 'sha256'>[];

/**
 * The parts of a body in order, which together hold all that is read in it. A list item is a part without the lists
 * inside it, whose items are parts of their own. With the card's pictures, a part is known by what they show as well.
 */
export function cardNavigationParts(body: string, pictures: Pictures = []): readonly NavigationPart[] {
  const shown = new Map(pictures.map(({ id, sha256 }) => [copyOf(id), sha256]));
  return partsOf(parseHtml(body), (node) =>
    [keyOf(node), ...picturesIn(node).flatMap((copy) => shown.get(copy) ?? [])].filter(Boolean).join(' '),
  );
}

/** The parts of one version that have no match in the other; of several like parts, as many as are missing there. */
export function unmatchedParts<Part extends Pick<NavigationPart, 'key'>>(
  parts: readonly Part[],
  others: readonly Pick<NavigationPart, 'key'>[],
): readonly Part[] {
  const there = new Map<string, number>();
  for (const { key } of others) there.set(key, (there.get(key) ?? 0) + 1);
  return parts.filter(({ key }) => {
    const left = there.get(key) ?? 0;
    there.set(key, left - 1);
    return left <= 0;
  });
}

type KeyOf = (node: HtmlNode) => string;

function partsOf(nodes: readonly HtmlNode[], known: KeyOf): readonly NavigationPart[] {
  const parts: NavigationPart[] = [];
  let line: { readonly start: number; readonly key: string }[] = [];
  const endLine = () => {
    const key = line.map((piece) => piece.key).join(' ');
    if (line[0]) parts.push({ kind: 'paragraph', start: line[0].start, key });
    line = [];
  };
  for (const node of nodes) {
    if (textOf(node) !== undefined || (isElement(node) && INLINE.has(node.tagName))) {
      const key = known(node);
      if (key !== '') line.push({ start: startOf(node), key });
      continue;
    }
    endLine();
    if (isElement(node)) parts.push(...elementParts(node, known));
  }
  endLine();
  return parts;
}

function elementParts(element: HtmlElement, known: KeyOf): readonly NavigationPart[] {
  const { tagName } = element;
  const start = startOf(element);
  // Outside a figure, a script or a style is what a preview consists of.
  if (NON_COPY.has(tagName)) return withKey({ kind: 'figure', start }, keyOf(element, true));
  if (HEADING.test(tagName)) {
    const id = element.attrs.find(({ name }) => name === 'id')?.value;
    const heading = wordsOf(element);
    return withKey({ kind: 'heading', start, heading, ...(id ? { id } : {}) }, known(element));
  }
  const kind = KINDS[tagName];
  if (kind === undefined) return partsOf(childrenOf(element), known);
  if (kind !== 'item') return withKey({ kind, start }, known(element));
  const own = element.childNodes.filter((node) => !isList(node));
  return [
    ...withKey({ kind, start }, known({ ...element, childNodes: own })),
    ...partsOf(element.childNodes.filter(isList), known),
  ];
}

function isList(node: HtmlNode): boolean {
  return isElement(node) && LISTS.has(node.tagName);
}

function withKey(part: Omit<NavigationPart, 'key'>, key: string): readonly NavigationPart[] {
  return key === '' ? [] : [{ ...part, key }];
}

/** The copies of pictures that a part shows. */
function picturesIn(node: HtmlNode): readonly string[] {
  const source = isElement(node) ? node.attrs.find(({ name }) => name === 'src')?.value : undefined;
  const name = source === undefined ? undefined : servedNameIn(source, CARD_PICTURE_HOST);
  return [...(name === undefined ? [] : [copyOf(name)]), ...childrenOf(node).flatMap(picturesIn)];
}

/** A copy's name without its ending, as cards list it. */
function copyOf(name: string): string {
  return name.replace(/\.[a-z0-9]+$/, '');
}

function wordsOf(node: HtmlNode): string {
  const text = textOf(node) ?? childrenOf(node).map(wordsOf).join('');
  return text.replace(/\s+/g, ' ').trim();
}

function startOf(node: HtmlNode): number {
  return ('sourceCodeLocation' in node && node.sourceCodeLocation?.startOffset) || 0;
}
