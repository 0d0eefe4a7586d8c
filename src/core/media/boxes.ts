import { type MediaBytes, refuseMedia } from './mediaBytes.ts';

/** A box of an MP4 or M4A file: its type and what it holds. */
export interface MediaBox {
  readonly type: string;
  readonly content: MediaBytes;
}

/** The boxes that a file or a box is made of, each within it. */
export function boxesIn(bytes: MediaBytes): readonly MediaBox[] {
  const boxes: MediaBox[] = [];
  while (bytes.left > 0) {
    const size = bytes.uint32();
    const type = bytes.letters(4);
    if (size === 1) boxes.push({ type, content: bytes.part(bytes.uint64() - 16) });
    else boxes.push({ type, content: bytes.part(size === 0 ? bytes.left : size - 8) });
  }
  return boxes;
}

/** What the movie header states of the whole, and its tracks. */
export interface Movie {
  readonly durationMs: number;
  readonly tracks: readonly Track[];
}

export interface Track {
  /** "vide" or "soun", among others. */
  readonly kind: string | undefined;
  readonly width: number;
  readonly height: number;
}

/** Reads the movie of a file whose boxes are whole; `refusal` is said of one that has none or states no length. */
export function readMovie(file: MediaBytes, refusal: string): Movie {
  const boxes = boxesIn(file);
  const movie = boxes.find(({ type }) => type === 'moov');
  const hasData = boxes.some(({ type }) => type === 'mdat');
  if (boxes[0]?.type !== 'ftyp' || movie === undefined || !hasData) return refuseMedia(refusal);
  const parts = boxesIn(movie.content);
  const header = parts.find(({ type }) => type === 'mvhd');
  const durationMs = header === undefined ? 0 : durationIn(header.content);
  if (durationMs === 0) refuseMedia(refusal);
  return {
    durationMs,
    tracks: parts.filter(({ type }) => type === 'trak').map(({ content }) => trackIn(content)),
  };
}

function durationIn(header: MediaBytes): number {
  const isLong = header.byte() === 1;
  header.skip(isLong ? 19 : 11);
  const unitsPerSecond = header.uint32();
  const units = isLong ? header.uint64() : header.uint32();
  return unitsPerSecond === 0 ? 0 : Math.round((units / unitsPerSecond) * 1_000);
}

function trackIn(track: MediaBytes): Track {
  const parts = boxesIn(track);
  const media = parts.find(({ type }) => type === 'mdia');
  const handler = media && boxesIn(media.content).find(({ type }) => type === 'hdlr');
  handler?.content.skip(8);
  const header = parts.find(({ type }) => type === 'tkhd');
  return {
    kind: handler?.content.letters(4),
    ...(header ? sizeIn(header.content) : { width: 0, height: 0 }),
  };
}

/** The size as shown: a track that is turned on its side states its own size and the turn. */
function sizeIn(header: MediaBytes): { readonly width: number; readonly height: number } {
  header.skip(header.byte() === 1 ? 51 : 39);
  const isTurned = header.uint32() === 0;
  header.skip(32);
  const [width, height] = [header.uint32() / 65_536, header.uint32() / 65_536].map(Math.round);
  return isTurned ? { width: height ?? 0, height: width ?? 0 } : { width: width ?? 0, height: height ?? 0 };
}
