import type { CardNote } from '../cards/notes.ts';

/** A part of a body as it is drawn: where it starts and what it is known by. */
export interface DrawnPart {
  readonly start: number;
  readonly key: string;
}

/** A place in the body as its author wrote it, mapped to the same place in the body as it is drawn. */
export type DrawnAt = (written: number) => number;

export type NoteTarget = Pick<CardNote, 'start' | 'kind' | 'excerpt' | 'span'>;

type Placed = Pick<CardNote, 'start' | 'key' | 'endKey' | 'span'>;

const asWritten: DrawnAt = (written) => written;

/**
 * Where the drawn part starts that a note is on. A note follows its part to a new place while nothing else in the body
 * has the same key; one of several like parts it keeps to by its place, and a part that is gone holds no note.
 */
export function notePartIn(
  parts: readonly DrawnPart[],
  note: Placed,
  drawnAt: DrawnAt = asWritten,
): number | undefined {
  if (note.endKey !== undefined && endPartIn(parts, note, drawnAt) === undefined) return undefined;
  return partIn(parts, note.key, drawnAt(note.start));
}

/** What the note points at in the body as it is drawn. */
export function noteTarget(
  parts: readonly DrawnPart[],
  note: Placed & Pick<CardNote, 'kind' | 'excerpt'>,
  drawnAt: DrawnAt = asWritten,
): NoteTarget | undefined {
  const start = notePartIn(parts, note, drawnAt);
  if (start === undefined) return undefined;
  const { kind, excerpt, span } = note;
  if (span === undefined) return { start, kind, excerpt };
  const endPart = endPartIn(parts, note, drawnAt);
  return { start, kind, excerpt, span: endPart === undefined ? span : { ...span, endPart } };
}

function endPartIn(parts: readonly DrawnPart[], note: Placed, drawnAt: DrawnAt): number | undefined {
  return note.endKey === undefined ? undefined : partIn(parts, note.endKey, drawnAt(note.span?.endPart ?? 0));
}

function partIn(parts: readonly DrawnPart[], key: string, start: number): number | undefined {
  const alike = parts.filter((part) => part.key === key);
  const here = alike.find((part) => part.start === start);
  return (here ?? (alike.length === 1 ? alike[0] : undefined))?.start;
}
