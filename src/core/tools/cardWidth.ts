import { CARD_WIDTHS, type CardPicture, type CardWidth } from '../../shared/cards/card.ts';
import { hasHook, hasHookClass } from '../../shared/codeNames.ts';
import {
  childrenOf,
  contentOf,
  elementsIn,
  type HtmlElement,
  isElement,
  parseHtml,
} from '../../shared/common/html.ts';
import { widerCardWidth } from '../../shared/looks/window.ts';

type ShownPictures = readonly Pick<CardPicture, 'width' | 'group'>[];

/** The most that each width still shows well, the widest without a limit. */
const COLUMNS = [4, 7];
const CODE_CHARACTERS = [62, 94];
const PICTURE_PX = [560, 1_400];

/** How wide an agent's card is drawn: as its body needs it, and wider where its author asks for that. */
export function decidedCardWidth(body: string, pictures: ShownPictures = [], hint?: CardWidth): CardWidth {
  return widerCardWidth(contentCardWidth(body, pictures), hint);
}

/** The narrowest width in which tables, code, pictures, previews and maps of the body can be read. */
export function contentCardWidth(body: string, pictures: ShownPictures = []): CardWidth {
  const elements = elementsIn(parseHtml(body));
  const groups = pictures.flatMap(({ group }) => group ?? []);
  const isWide =
    new Set(groups).size < groups.length ||
    elements.some(({ attrs }) => hasHook(attrs, 'preview') || hasHookClass(attrs, 'map'));
  return [
    ...elements.filter(({ tagName }) => tagName === 'tr').map((row) => widthFor(columnsOf(row), COLUMNS)),
    ...elements
      .filter(({ tagName }) => tagName === 'pre')
      .flatMap((code) => contentOf(code).split('\n'))
      .map((line) => widthFor(line.length, CODE_CHARACTERS)),
    ...pictures.map(({ width }) => widthFor(width, PICTURE_PX)),
  ].reduce<CardWidth>((widest, width) => widerCardWidth(widest, width), isWide ? 'wide' : 'regular');
}

function widthFor(size: number, limits: readonly number[]): CardWidth {
  return CARD_WIDTHS[limits.filter((limit) => size > limit).length] ?? 'full';
}

function columnsOf(row: HtmlElement): number {
  return childrenOf(row).filter((cell) => isElement(cell) && ['td', 'th'].includes(cell.tagName)).length;
}
