import { z } from 'zod';

export const CARD_NOTES_MAX = 50;
export const NOTE_COMMENT_MAX_CHARS = 4000;
export const NOTE_EXCERPT_MAX_CHARS = 2000;

/** A place on a picture, in the picture's own pixels. */
const boxSchema = z.strictObject({
  x: z.number(),
  y: z.number(),
  width: z.number(),
  height: z.number(),
});

/** A part of a card that the captain pointed at, with what they say of it. */
export const cardNoteSchema = z.strictObject({
  id: z.string().optional(),
  /** Where the part starts in the body as its author wrote it. */
  start: z.int().min(0),
  /** What the part is known by across revisions. */
  key: z.string(),
  /** Such as "paragraph". */
  kind: z.string(),
  excerpt: z.string().max(NOTE_EXCERPT_MAX_CHARS),
  comment: z.string().max(NOTE_COMMENT_MAX_CHARS),
  line: z.string().optional(),
  /** A range of words, by their places in the part where it begins and the part where it ends. */
  span: z
    .strictObject({ from: z.int().min(0), to: z.int().min(0), endPart: z.int().min(0).optional() })
    .optional(),
  endKey: z.string().optional(),
  place: z
    .strictObject({
      picture: z.string(),
      box: boxSchema.optional(),
      /** A freehand line, as x and y in turn. */
      path: z.array(z.number()).max(4000).optional(),
    })
    .optional(),
});
export const cardNotesSchema = z.array(cardNoteSchema).max(CARD_NOTES_MAX);
export type CardNote = z.infer<typeof cardNoteSchema>;

/** Tells a model which mark is meant, on the picture that goes with the note. */
export function markedPictureLine(number: number): string {
  return `marked ${number} on the picture sent with this`;
}
