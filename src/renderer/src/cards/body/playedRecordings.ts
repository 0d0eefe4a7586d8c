/*
 * Reads the recordings out of a body's markup and puts a button around the poster of each. The
 * markup is parsed only to find things: what is kept of a figure are its attributes, its words and
 * the offsets of its poster in the source text. The buttons are then cut into that same text, so
 * that everything between the posters stays character for character as it was.
 */
import {
  CARD_MEDIA_HOST,
  parseCardMediaFileName,
  servedNameIn,
} from '../../../../shared/cardMarkup/servedFiles.ts';
import { hookAttribute, hookAttributes, hookValue } from '../../../../shared/codeNames.ts';
import {
  attributeOf,
  childrenOf,
  contentOf,
  elementsIn,
  type HtmlElement,
  parseHtml,
} from '../../../../shared/common/html.ts';
import { escapeHtmlAttribute, escapeHtmlText } from '../../../../shared/common/htmlEscape.ts';
import { viewerPlay } from '../../../../shared/i18n/messages.ts';
import { playLength } from '../../../../shared/words/playLength.ts';
import type { ViewedRecording } from '../../state/cards/viewerSlice.ts';

/** A recording of a body, with the place of its poster in the markup. */
export interface BodyRecording extends Omit<ViewedRecording, 'play'> {
  readonly start: number;
  readonly end: number;
}

/** The recordings that a body names, in their order: only the app's own copies, which it has played once. */
export function recordingsIn(markup: string): readonly BodyRecording[] {
  // Parsing is spared for a body in whose text none of the attribute's names occurs.
  if (!hookAttributes('demo').some((name) => markup.includes(name))) return [];
  return elementsIn(parseHtml(markup))
    .filter(({ tagName }) => tagName === 'figure')
    .flatMap((figure) => recordingOf(figure) ?? []);
}

/** The markup with a button around each recording's poster, which plays it. */
export function withPlayButtons(markup: string): string {
  // Works from the last poster to the first, since a button put in lengthens the text after it and
  // would shift the offsets of later posters.
  return recordingsIn(markup).reduceRight((drawn, { start, end, caption, durationMs }) => {
    const name = escapeHtmlAttribute(`${viewerPlay()}: ${caption}`);
    // playLength is given seconds, so 90000 ms go in as 90. At 0 the triangle stands alone.
    const length = durationMs > 0 ? ` ${escapeHtmlText(playLength(durationMs / 1000))}` : '';
    const button = `<button type="button" ${hookAttribute('play')} aria-label="${name}">${drawn.slice(start, end)}<span aria-hidden="true">▶${length}</span></button>`;
    return drawn.slice(0, start) + button + drawn.slice(end);
  }, markup);
}

function recordingOf(figure: HtmlElement): BodyRecording | undefined {
  const src = hookValue(figure.attrs, 'demo') ?? '';
  // Without a served name that parses, kind stays undefined and the figure is left out.
  const { kind } = parseCardMediaFileName(servedNameIn(src, CARD_MEDIA_HOST) ?? '') ?? {};
  const inside = elementsIn(childrenOf(figure));
  const poster = inside.find(({ tagName }) => tagName === 'img');
  const place = poster?.sourceCodeLocation;
  if (kind === undefined || !poster || !place) return undefined;
  const caption = inside.find(({ tagName }) => tagName === 'figcaption');
  // Line breaks and indents of the markup become single blanks. A caption with nothing left gives
  // way to the poster's alt text.
  const words = caption && contentOf(caption).replace(/\s+/g, ' ').trim();
  // A missing or unreadable duration is NaN as a number, which becomes 0.
  return {
    src,
    kind,
    poster: attributeOf(poster, 'src') ?? '',
    caption: words || (attributeOf(poster, 'alt') ?? ''),
    durationMs: Number(hookValue(figure.attrs, 'demo-duration')) || 0,
    start: place.startOffset,
    end: place.endOffset,
  };
}
