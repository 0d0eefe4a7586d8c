import {
  attributeOf,
  childrenOf,
  contentOf,
  elementsIn,
  type HtmlElement,
  type HtmlNode,
  isElement,
  textOf,
} from '../../shared/common/html.ts';

/** Smaller words can't be read. */
const FIGURE_TEXT_MIN_PX = 11;
/** How wide a figure is drawn that takes the whole width of a card's body. */
const FULL_WIDTH_PX = 757;
/** The size of words in a body that say none of their own. */
const BODY_TEXT_PX = 14;

const PIXELS = /^\s*([\d.]+)(?:px)?\s*$/;

/** The size that the smallest words of an inline figure would be drawn at, when that is too small to be read. */
export function figureTextProblem(nodes: readonly HtmlNode[]): string | undefined {
  // Where a style sheet sets sizes, words that say none of their own are left to its author.
  const isStyled = elementsIn(nodes).some(
    (each) => each.tagName === 'style' && /\bfont/.test(contentOf(each)),
  );
  const sizes = figuresIn(nodes).flatMap((figure) => {
    const scale = scaleOf(figure);
    if (scale === undefined) return [];
    return textSizesIn(figure, isStyled ? undefined : BODY_TEXT_PX).map((size) => size * scale);
  });
  const smallest = Math.min(...sizes);
  if (smallest >= FIGURE_TEXT_MIN_PX) return undefined;
  // Rounded down: what is refused as too small must not read as large enough.
  const drawn = (Math.floor(smallest * 10) / 10).toFixed(1);
  return `figure text would draw at ${drawn} px, under ${FIGURE_TEXT_MIN_PX} px: give it a larger font-size, or the figure a narrower viewBox`;
}

function figuresIn(nodes: readonly HtmlNode[]): readonly HtmlElement[] {
  return nodes.flatMap((node) => {
    if (!isElement(node)) return [];
    return node.tagName === 'svg' ? [node] : figuresIn(childrenOf(node));
  });
}

/** How many pixels one unit of the figure takes; none where it can't be told from the markup. */
function scaleOf(figure: HtmlElement): number | undefined {
  const [, , width = 0] = (attributeOf(figure, 'viewBox') ?? '')
    .trim()
    .split(/[\s,]+/)
    .map(Number);
  if (!(width > 0)) return undefined;
  const given = PIXELS.exec(styleOf(figure, 'width') ?? attributeOf(figure, 'width') ?? '')?.[1];
  return Math.min(Number(given ?? FULL_WIDTH_PX), FULL_WIDTH_PX) / width;
}

/** The sizes of the words in a figure, each as its own element or the nearest above says it. */
function textSizesIn(element: HtmlElement, inherited: number | undefined): readonly number[] {
  const given = styleOf(element, 'font-size') ?? attributeOf(element, 'font-size');
  // A size in other units, or one that a class gives, is left to its author.
  const hasClass = attributeOf(element, 'class') !== undefined;
  const size = given === undefined ? (hasClass ? undefined : inherited) : numberIn(given);
  const hasWords = childrenOf(element).some((child) => (textOf(child) ?? '').trim() !== '');
  const isText = element.tagName === 'text' || element.tagName === 'tspan';
  return [
    ...(isText && hasWords && size !== undefined ? [size] : []),
    ...childrenOf(element)
      .filter(isElement)
      .flatMap((child) => textSizesIn(child, size)),
  ];
}

function styleOf(element: HtmlElement, property: string): string | undefined {
  const declared = (attributeOf(element, 'style') ?? '').split(';').map((each) => each.split(':'));
  return declared.findLast(([name = '']) => name.trim().toLowerCase() === property)?.[1];
}

function numberIn(given: string): number | undefined {
  const pixels = PIXELS.exec(given)?.[1];
  return pixels === undefined ? undefined : Number(pixels);
}
