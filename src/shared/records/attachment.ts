import { z } from 'zod';
import { utf8ByteLength } from '../common/utf8.ts';

/** The largest attachment, before base64. */
export const ATTACHMENT_MAX_BYTES = 5 * 1024 * 1024;
const ATTACHMENT_MAX_BASE64 = 4 * Math.ceil(ATTACHMENT_MAX_BYTES / 3);

/** The picture types that a message, a reply and a card take. */
export const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'] as const;
export type ImageType = (typeof IMAGE_TYPES)[number];

export const FILE_NAME_MAX_CHARS = 120;
export const FILE_PATH_MAX_CHARS = 4096;

/** The most pictures one message or card reply carries. */
export const TURN_IMAGES_MAX = 8;
/** The most files the picker reads in at once. */
export const CHOSEN_FILES_MAX = 10;
/** The most files pasted into one message or card reply. */
export const PASTED_FILES_MAX = 4;
/** The largest pasted text, as UTF-8. */
export const PASTED_FILE_MAX_BYTES = 1024 * 1024;

const name = z.string().max(FILE_NAME_MAX_CHARS);
const path = z.string().min(1).max(FILE_PATH_MAX_CHARS);
const base64 = z.string().max(ATTACHMENT_MAX_BASE64);

/** A picture of a message: its media type and its bytes as base64. */
export const turnImageSchema = z.strictObject({
  name: name.optional(),
  mimeType: z.string().regex(/^image\/[a-z0-9.+-]+$/),
  data: base64,
});
export const turnImagesSchema = z.array(turnImageSchema).max(TURN_IMAGES_MAX);
export type TurnImage = z.infer<typeof turnImageSchema>;

/** A text pasted into a message or a card reply that is kept as a file. */
export const pastedFileSchema = z.strictObject({
  name: name.optional(),
  /** The published schema can bound only the characters; the home bounds their bytes as well. */
  text: z
    .string()
    .refine((text) => utf8ByteLength(text) <= PASTED_FILE_MAX_BYTES)
    .meta({
      maxLength: PASTED_FILE_MAX_BYTES,
      description: `At most ${PASTED_FILE_MAX_BYTES} bytes as UTF-8.`,
    }),
});
export const pastedFilesSchema = z.array(pastedFileSchema).max(PASTED_FILES_MAX);
export type PastedFile = z.infer<typeof pastedFileSchema>;

/** One file that the picker brought back, read only as far as its content allows. Bytes are base64. */
export const chosenFileSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('image'), name, mimeType: z.enum(IMAGE_TYPES), data: base64 }),
  z.object({ kind: z.literal('text'), name, data: base64 }),
  /** Only its place comes back, to be typed into the words. */
  z.object({ kind: z.literal('unsupported'), name, path }),
  z.object({ kind: z.literal('too-big'), name, image: z.boolean() }),
  z.object({ kind: z.literal('folder'), name }),
  z.object({ kind: z.literal('shortcut'), name }),
  z.object({ kind: z.literal('unreadable'), name }),
]);
export type ChosenFile = z.infer<typeof chosenFileSchema>;

/** Where a dropped file lies on this computer. */
export const droppedPathSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('regular'), path }),
  /** Made in memory by the page or the program that it was dragged from. */
  z.object({ kind: z.literal('no-path') }),
  z.object({ kind: z.literal('folder'), path: path.optional() }),
  z.object({ kind: z.literal('shortcut') }),
  z.object({ kind: z.literal('other') }),
]);
export type DroppedPath = z.infer<typeof droppedPathSchema>;
