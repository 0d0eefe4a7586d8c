/** Stands in the text where a frame does, whose words are its own. No words match it. */
const FRAME = '\uFFFC';
const UNREAD = 'script, style, template, noscript, textarea, select';

/** The words that a page shows, in reading order, and where they stand in it. */
export interface ShownText {
  readonly text: string;
  readonly stretches: readonly { readonly node: Text; readonly start: number }[];
  readonly frames: readonly { readonly frame: HTMLIFrameElement; readonly at: number }[];
}

/** A stretch of a text, its end left out. */
export type Span = readonly [start: number, end: number];

/** Reads what an element shows, with what lies folded in it. Words on lines of their own don't run together. */
export function shownText(root: Element, most = Number.POSITIVE_INFINITY): ShownText {
  const { isShown, lineOf } = looksOf();
  const stretches: { node: Text; start: number }[] = [];
  const frames: { frame: HTMLIFrameElement; at: number }[] = [];
  let text = '';
  let line: Element | null = null;
  const nodes = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) =>
    node instanceof Element && node.matches(UNREAD) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT,
  );
  for (let node = nodes.nextNode(); node && text.length < most; node = nodes.nextNode()) {
    if (node instanceof HTMLIFrameElement) {
      frames.push({ frame: node, at: text.length });
      text += FRAME;
    } else if (node instanceof HTMLBRElement) {
      text += '\n';
    } else if (node instanceof Text && node.parentElement && isShown(node.parentElement)) {
      const own = lineOf(node.parentElement);
      if (own !== line) text += '\n';
      line = own;
      stretches.push({ node, start: text.length });
      text += node.data;
    }
  }
  return { text: text.slice(0, most), stretches, frames };
}

/** The places in the page of stretches of its text, which come in the text's order and don't overlap. */
export function rangesOf({ stretches }: ShownText, spans: readonly Span[]): readonly StaticRange[] {
  let first = 0;
  const placeOf = (at: number, isEnd: boolean) => {
    const holds = (stretch: (typeof stretches)[number] | undefined) =>
      stretch &&
      (isEnd ? at <= stretch.start + stretch.node.length : at < stretch.start + stretch.node.length);
    while (first < stretches.length - 1 && !holds(stretches[first])) first += 1;
    const stretch = stretches[first];
    if (!stretch) return undefined;
    const offset = Math.max(0, Math.min(at - stretch.start, stretch.node.length));
    return { node: stretch.node, offset };
  };
  return spans.flatMap(([from, to]) => {
    const start = placeOf(from, false);
    const end = placeOf(to, true);
    if (!start || !end) return [];
    const { node: startContainer, offset: startOffset } = start;
    return [new StaticRange({ startContainer, startOffset, endContainer: end.node, endOffset: end.offset })];
  });
}

/** How elements are laid out, looked up once for each. */
function looksOf() {
  const shown = new Map<Element, boolean>();
  const lines = new Map<Element, Element>();
  const isShown = (element: Element): boolean => {
    const known =
      shown.get(element) ?? (element.checkVisibility({ visibilityProperty: true }) || isFolded(element));
    shown.set(element, known);
    return known;
  };
  /** What only a closed fold hides. */
  const isFolded = (element: Element): boolean => {
    const fold = element.closest('details:not([open])');
    if (!fold || fold === element) return false;
    for (let each: Element | null = element; each && each !== fold; each = each.parentElement) {
      if (getComputedStyle(each).display === 'none') return false;
    }
    return isShown(fold);
  };
  const lineOf = (element: Element): Element => {
    const { parentElement } = element;
    const known =
      lines.get(element) ??
      (parentElement && /^(?:inline|contents)$/.test(getComputedStyle(element).display)
        ? lineOf(parentElement)
        : element);
    lines.set(element, known);
    return known;
  };
  return { isShown, lineOf };
}
