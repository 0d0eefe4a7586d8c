import { z } from 'zod';

/** The largest piece in which a card's recordings and files are read. */
export const CARD_MEDIA_PIECE_BYTES = 256 * 1024;

/** A whole file of a card's body. Bytes are base64. */
export const cardMediaSchema = z.object({ contentType: z.string(), data: z.string() });
export type CardMedia = z.infer<typeof cardMediaSchema>;

/** One piece of a recording, from the offset that was asked for. */
export const cardMediaPieceSchema = cardMediaSchema.extend({ size: z.int() });
export type CardMediaPiece = z.infer<typeof cardMediaPieceSchema>;

/** One piece of a file that a card offers to be saved. */
export const cardFilePieceSchema = z.object({
  name: z.string(),
  data: z.string(),
  /** The file ends with this piece. */
  last: z.boolean(),
});
export type CardFilePiece = z.infer<typeof cardFilePieceSchema>;

/** Where a file of a card was saved on this computer, and under which name. */
export const savedFileSchema = z.object({ path: z.string(), savedAs: z.string() });
export type SavedFile = z.infer<typeof savedFileSchema>;

export const savedCardFileSchema = savedFileSchema.extend({
  id: z.string(),
  /** The folder of the batch that it was saved with. */
  folder: z.string().optional(),
});
export const savedCardFileBatchSchema = savedFileSchema.extend({ ids: z.array(z.string()) });
/** What was saved of one card. */
export const savedCardFilesSchema = z.object({
  files: z.array(savedCardFileSchema),
  batch: savedCardFileBatchSchema.nullable(),
});
export type SavedCardFile = z.infer<typeof savedCardFileSchema>;
export type SavedCardFiles = z.infer<typeof savedCardFilesSchema>;

/** A picture to save: one that the home serves for the card, or one drawn by its body, as base64. */
export const pictureSaveSourceSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('served'), name: z.string() }),
  z.strictObject({
    kind: z.literal('drawn'),
    mimeType: z.enum(['image/png', 'image/jpeg', 'image/webp', 'image/svg+xml']),
    data: z.string(),
  }),
]);
export type PictureSaveSource = z.infer<typeof pictureSaveSourceSchema>;
