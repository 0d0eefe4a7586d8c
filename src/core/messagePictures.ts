import { createHash, randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { messagePictureGone } from '../shared/i18n/messages.ts';
import type { TurnImage } from '../shared/records/attachment.ts';
import { writeOwnerOnlyFile } from './common/ownerOnlyFile.ts';
import { pathSegment } from './common/pathSegment.ts';

/** What a saved message keeps of a picture: enough to find its own copy and to know it again. */
export const attachmentRefSchema = z.object({
  kind: z.literal('image'),
  mimeType: z.string(),
  bytes: z.number(),
  name: z.string().optional(),
  /** The copy's name in the folder. */
  file: z.string(),
  sha256: z.string(),
});
export type AttachmentRef = z.infer<typeof attachmentRefSchema>;

/** A message's picture can no longer be read as it was sent; the message is a person's sentence. */
export class AttachmentUnavailableError extends Error {
  override readonly name = 'AttachmentUnavailableError';
}

export interface MessagePictures {
  /** Writes a copy of each picture that belongs to this message alone. */
  readonly keepImages: (images: readonly TurnImage[]) => readonly AttachmentRef[];
  /** Reads the copies back; throws for one that is gone or no longer the picture that was sent. */
  readonly loadImages: (refs: readonly AttachmentRef[]) => readonly TurnImage[];
  readonly attachmentPath: (ref: AttachmentRef) => string;
}

export function createMessagePictures(folder: string): MessagePictures {
  const attachmentPath = ({ file }: AttachmentRef) => join(folder, pathSegment(file));
  return {
    attachmentPath,
    keepImages: (images) =>
      images.map(({ name, mimeType, data }) => {
        const bytes = Buffer.from(data, 'base64');
        const ref: AttachmentRef = {
          kind: 'image',
          mimeType,
          bytes: bytes.length,
          ...(name !== undefined && { name }),
          file: randomUUID(),
          sha256: digest(bytes),
        };
        writeOwnerOnlyFile(attachmentPath(ref), bytes);
        return ref;
      }),
    loadImages: (refs) =>
      refs.map((ref, index) => {
        const { name, mimeType, sha256 } = ref;
        const bytes = readCopy(attachmentPath(ref));
        if (bytes === undefined || digest(bytes) !== sha256) {
          throw new AttachmentUnavailableError(messagePictureGone({ name: name ?? String(index + 1) }));
        }
        return { ...(name !== undefined && { name }), mimeType, data: bytes.toString('base64') };
      }),
  };
}

function readCopy(path: string): Buffer | undefined {
  try {
    return readFileSync(path);
  } catch {
    return undefined;
  }
}

function digest(bytes: Uint8Array): string {
  return createHash('sha256').update(bytes).digest('hex');
}
