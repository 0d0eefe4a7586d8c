import { bodyShape } from '../../../../shared/cardMarkup/bodyShape.ts';
import { cardNavigationParts } from '../../../../shared/cardMarkup/navigationParts.ts';
import type { DrawnAt, DrawnPart } from '../../../../shared/cardMarkup/notePlacement.ts';
import { CARD_DATA_HOST, cardDataNames, cardFileAddress } from '../../../../shared/cardMarkup/servedFiles.ts';
import { withTradeoffCharts } from '../../../../shared/cardMarkup/tradeoffChart.ts';
import type { Card } from '../../../../shared/cards/card.ts';
import { hookAttribute } from '../../../../shared/codeNames.ts';
import { wordSaidBody } from '../../../../shared/i18n/said.ts';
import { withAppParts } from '../../../../shared/plugins/appParts.ts';
import { buildFrameDocument, type FrameTheme } from '../../../../shared/plugins/frameDocument.ts';
import { SRCDOC_FRAME_CSP } from '../../frameRealm/containment.ts';
import { BODY_SHEET, changedPartsStyle } from './bodySheet.ts';
import { type BodyRecording, recordingsIn, withPlayButtons } from './playedRecordings.ts';

/** A body whose drawings would weigh more than this is shown without them. */
const PLAYABLE_MAX_CHARS = 2_000_000;

type CardBodySource = Pick<Card, 'body' | 'changes'>;

/** The body of a card as it is drawn. */
export interface CardBody {
  readonly html: string;
  /** Where the parts that can be shown start; each carries its start as its target. */
  readonly starts: readonly number[];
  /** The parts that a note can be on. */
  readonly parts: readonly BodyPart[];
  /** Where a place of the body as it was written is in the body as it is drawn. */
  readonly drawnAt: DrawnAt;
  /** The recordings that it may play. */
  readonly recordings: readonly BodyRecording[];
  /** The starts of the parts that are new. */
  readonly changed: readonly number[];
  /** The addresses of the data files that it names. */
  readonly data: readonly string[];
  /** A script of its own draws in it, and is not too large for that. */
  readonly playable: boolean;
  readonly isTooLarge: boolean;
}

/** A part of a body as it is drawn. */
export interface BodyPart extends DrawnPart {
  readonly kind: string;
  /** Where it starts in the body as it was written. */
  readonly written: number;
}

/** The look that a document is born with. */
export interface BodyLook {
  readonly theme: FrameTheme;
  readonly colors: string;
  readonly language: string;
}

/** The author's markup with the app's own words in the person's language, its parts marked, and the app's parts in. */
export function cardBodyMarkup({ body, changes }: CardBodySource): CardBody {
  const worded = wordSaidBody(body);
  const drawn = cardNavigationParts(worded.body);
  const starts = drawn.map(({ start }) => start);
  // The app's own words differ in length with the language, and never in what parts there are.
  const written = worded.body === body ? drawn : cardNavigationParts(body);
  const marked = withTradeoffCharts(withTargets(worded.body, starts));
  const { playable } = bodyShape(body);
  const isTooLarge = playable && body.length > PLAYABLE_MAX_CHARS;
  return {
    // An author may write another language than the window speaks, and its writing runs its own way.
    html: `<div dir="auto">${withAppParts(withPlayButtons(marked))}</div>`,
    starts,
    parts: drawn.map(({ start, key, kind }, place) => ({
      start,
      key,
      kind,
      written: written[place]?.start ?? start,
    })),
    drawnAt: worded.at,
    recordings: recordingsIn(worded.body),
    changed: (changes?.marks ?? []).map(worded.at).filter((start) => starts.includes(start)),
    data: cardDataNames(body).map((name) => cardFileAddress(CARD_DATA_HOST, name)),
    playable: playable && !isTooLarge,
    isTooLarge,
  };
}

/** A document that the frame holds whole. None of the author's scripts runs in it. */
export function buildPrototypeSrcdoc(body: CardBody, { theme, colors, language }: BodyLook): string {
  return buildFrameDocument({
    theme,
    language,
    csp: SRCDOC_FRAME_CSP,
    held: false,
    style: styleOf(body, colors),
    html: body.html,
  });
}

/** The markup of a document that is served, so that the author's scripts run in it. */
export function cardBodyMount(body: CardBody, { colors }: BodyLook): string {
  return `<style>${styleOf(body, colors)}</style>${body.html}`;
}

function styleOf({ changed }: CardBody, colors: string): string {
  return [BODY_SHEET, colors, changedPartsStyle(changed)].join('\n');
}

/** Marks each part that is an element. Loose words carry no mark, and what isn't read needs none. */
function withTargets(body: string, starts: readonly number[]): string {
  return starts.toReversed().reduce((marked, start) => {
    const [tag] = /^<(?!script|style|template)[a-z][^\s/>]*/i.exec(marked.slice(start)) ?? [];
    if (tag === undefined) return marked;
    const end = start + tag.length;
    return `${marked.slice(0, end)} ${hookAttribute('target')}="${start}"${marked.slice(end)}`;
  }, body);
}
