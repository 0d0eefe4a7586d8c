import {
  CARD_MEDIA_HOST,
  parseCardMediaFileName,
  servedNameIn,
} from '../../../../shared/cardMarkup/servedFiles.ts';
import { hookAttribute, hookValue } from '../../../../shared/codeNames.ts';
import {
  attributeOf,
  childrenOf,
  elementsIn,
  type HtmlElement,
  parseHtml,
} from '../../../../shared/common/html.ts';
import { escapeHtmlAttribute } from '../../../../shared/common/htmlEscape.ts';

/** The markup with each recording's poster in a player, which begins when the person presses it. */
export function withPlayedRecordings(markup: string): string {
  if (!markup.includes(hookAttribute('demo'))) return markup;
  return elementsIn(parseHtml(markup))
    .filter(({ tagName }) => tagName === 'figure')
    .toReversed()
    .reduce(withPlayer, markup);
}

function withPlayer(markup: string, figure: HtmlElement): string {
  const address = hookValue(figure.attrs, 'demo') ?? '';
  const { kind } = parseCardMediaFileName(servedNameIn(address, CARD_MEDIA_HOST) ?? '') ?? {};
  const poster = elementsIn(childrenOf(figure)).find(({ tagName }) => tagName === 'img');
  const place = poster?.sourceCodeLocation;
  if (kind === undefined || !poster || !place) return markup;
  const { startOffset, endOffset } = place;
  const image = markup.slice(startOffset, endOffset);
  const given = (name: string) => escapeHtmlAttribute(attributeOf(poster, name) ?? '');
  const recording = escapeHtmlAttribute(address);
  const player =
    kind === 'gif'
      ? `<details><summary>${image}</summary><img src="${recording}" alt="${given('alt')}"></details>`
      : `<video controls playsinline preload="none" controlslist="nodownload noremoteplayback" disablepictureinpicture src="${recording}" poster="${given('src')}" width="${given('width')}" height="${given('height')}" aria-label="${given('alt')}"></video>`;
  return markup.slice(0, startOffset) + player + markup.slice(endOffset);
}
