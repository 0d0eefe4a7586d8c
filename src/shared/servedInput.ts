import { SERVED_ORIGINS, type ServedOrigin } from './records/servedOrigin.ts';

/** What the host tells, a wake from a lane, and what the captain said. */
export const SERVED_SEGMENT_KINDS = ['context', 'wake', 'user'] as const;
export type ServedSegmentKind = (typeof SERVED_SEGMENT_KINDS)[number];

export type ServedWakeOrigin = Exclude<ServedOrigin, 'captain'>;

export interface ServedSegmentInput {
  readonly kind: ServedSegmentKind;
  readonly body: string;
  /** Whose words a wake or the user's segment holds; a context has none. */
  readonly origin?: ServedOrigin;
}

/** A segment of a framed text, whose body lies there from `start` to `end`. */
export interface ServedSegment extends ServedSegmentInput {
  readonly start: number;
  readonly end: number;
}

export interface FramedInput {
  readonly text: string;
  readonly segments: readonly ServedSegment[];
  /** How many frame marks stood in the bodies, and were made harmless. */
  readonly neutralised: number;
}

/** Begins each segment's header, and so the framed text. */
export const SERVED_FRAME_MARK = '[[served ';
export const SERVED_FRAME_JOIN = '\n\n';
/** Stands in a body where it held the mark. */
const HARMLESS_MARK = '[ [served ';

const HEADER = /\[\[served (\S+)(?: (\S+))?\]\]\n/g;

/**
 * Joins what one turn is served into one text. No body can open or close a segment, so that words which a wake quotes
 * are never taken for the captain's. A segment whose origin is not of its kind is refused, and nothing is framed then.
 */
export function frameServedInput(inputs: readonly ServedSegmentInput[]): FramedInput {
  for (const input of inputs) refuseFalseOrigin(input);
  const segments: ServedSegment[] = [];
  let text = '';
  let neutralised = 0;
  for (const { kind, origin, body: given } of inputs) {
    const [first = '', ...others] = given.split(SERVED_FRAME_MARK);
    const body = [first, ...others].join(HARMLESS_MARK);
    neutralised += others.length;
    text += `${text === '' ? '' : SERVED_FRAME_JOIN}${servedHeader(kind, origin)}\n`;
    segments.push({
      kind,
      ...(origin !== undefined && { origin }),
      body,
      start: text.length,
      end: text.length + body.length,
    });
    text += body;
  }
  return { text, segments, neutralised };
}

/** The segments of a framed text in the order served; nothing for any other text. */
export function parseServedInput(text: string): readonly ServedSegment[] | undefined {
  const headers = [...text.matchAll(HEADER)];
  if (headers[0]?.index !== 0 || text.split(SERVED_FRAME_MARK).length !== headers.length + 1)
    return undefined;
  const segments = headers.flatMap((match, place) => {
    const kind = SERVED_SEGMENT_KINDS.find((known) => known === match[1]);
    const origin = SERVED_ORIGINS.find((known) => known === match[2]);
    if (kind === undefined || (match[2] !== undefined && origin === undefined)) return [];
    const start = match.index + match[0].length;
    const next = headers[place + 1]?.index;
    const end = next === undefined ? text.length : next - SERVED_FRAME_JOIN.length;
    return { kind, ...(origin !== undefined && { origin }), body: text.slice(start, end), start, end };
  });
  return segments.length === headers.length ? segments : undefined;
}

export function segmentKindOf(origin: ServedOrigin): Exclude<ServedSegmentKind, 'context'> {
  return origin === 'captain' ? 'user' : 'wake';
}

/** The line above a segment's body, which alone says whose words follow. */
export function servedHeader(kind: ServedSegmentKind, origin?: ServedOrigin): string {
  return `${SERVED_FRAME_MARK}${kind}${origin === undefined ? '' : ` ${origin}`}]]`;
}

/** Segments are read back from storage too, so that types alone don't hold this. */
function refuseFalseOrigin({ kind, origin }: ServedSegmentInput): void {
  if (origin === undefined) {
    if (kind !== 'context') throw new Error(`a ${kind} segment requires an origin`);
  } else if (kind === 'context' || segmentKindOf(origin) !== kind) {
    throw new Error(`a ${kind} segment cannot carry origin ${origin}`);
  }
}
