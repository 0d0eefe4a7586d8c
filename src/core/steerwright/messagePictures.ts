import { z } from 'zod';
import type { TurnImage } from '../../shared/records/attachment.ts';
import {
  type Attachments,
  AttachmentUnavailableError,
  attachmentRefSchema,
} from '../attachments/attachments.ts';

const savedPictureSchema = attachmentRefSchema.extend({ kind: z.literal('image'), bytes: z.number() });
/** A picture as a message's record and its row on the lane name it. */
export type SavedPicture = z.infer<typeof savedPictureSchema>;

/** The pictures of the captain's messages, each in a copy that belongs to its message alone. */
export class MessagePictures {
  readonly #attachments: Attachments;

  constructor(attachments: Attachments) {
    this.#attachments = attachments;
  }

  async keep(images: readonly TurnImage[]): Promise<readonly SavedPicture[]> {
    const refs = await this.#attachments.keepImages(images);
    return refs.map((ref, place) => {
      const bytes = Buffer.byteLength(images[place]?.data ?? '', 'base64');
      return { kind: 'image', bytes, ...ref };
    });
  }

  /** The pictures as they were sent; rejects with the sentence of the first that can't be had. */
  async load(saved: readonly SavedPicture[]): Promise<readonly TurnImage[]> {
    return saved.length === 0 ? [] : this.#attachments.loadImages(saved);
  }
}

/** The pictures that a message's record or row names. */
export function savedPicturesOf(saved: readonly unknown[]): readonly SavedPicture[] {
  return z.array(savedPictureSchema).parse(saved);
}

/** Why a message can't be served with its pictures, as the captain is told. */
export function unavailableWords(error: unknown): string | undefined {
  return error instanceof AttachmentUnavailableError ? error.message : undefined;
}
