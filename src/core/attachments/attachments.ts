import { createHash, randomUUID } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { pictureTypeOf } from '../../shared/common/pictureType.ts';
import { attachmentUnavailable } from '../../shared/i18n/messages.ts';
import { IMAGE_TYPES, type ImageType, type TurnImage } from '../../shared/records/attachment.ts';
import { makeOwnerOnlyFolder } from '../common/ownerOnlyFile.ts';
import { pathSegment } from '../common/pathSegment.ts';

/** What a message's record keeps of a picture: where its copy lies, and what the copy must still hold. */
export const attachmentRefSchema = z.object({
  name: z.string(),
  /** The copy's file name. */
  file: z.string(),
  mimeType: z.enum(IMAGE_TYPES),
  sha256: z.string(),
});
export type AttachmentRef = z.infer<typeof attachmentRefSchema>;

/** A picture of a message can't be had: its words say which. */
export class AttachmentUnavailableError extends Error {
  override readonly name = 'AttachmentUnavailableError';

  constructor(picture: string, cause?: unknown) {
    super(attachmentUnavailable({ name: picture }), { cause });
  }
}

/** The copies of the pictures that came with messages. Each belongs to one message alone. */
export interface Attachments {
  /** Copies a message's pictures; one that is no picture refuses them all. */
  keepImages(images: readonly TurnImage[]): Promise<readonly AttachmentRef[]>;
  /** Reads the copies back as they were sent; fails with `AttachmentUnavailableError` for one that isn't. */
  loadImages(refs: readonly AttachmentRef[]): Promise<readonly TurnImage[]>;
  attachmentPath(ref: AttachmentRef): string;
}

const ENDINGS: Readonly<Record<ImageType, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
  'image/gif': 'gif',
};

export function initAttachmentsDir(folder: string): Attachments {
  const attachmentPath = ({ file, name }: AttachmentRef) => {
    // The name of the file comes out of a saved record, and must not lead anywhere else.
    if (pathSegment(file) !== file) throw new AttachmentUnavailableError(name);
    return join(folder, file);
  };
  return {
    attachmentPath,
    async keepImages(images) {
      const copies = images.map(copyOf);
      makeOwnerOnlyFolder(folder);
      for (const { ref, bytes } of copies) {
        await writeFile(attachmentPath(ref), bytes, { mode: 0o600, flag: 'wx', flush: true });
      }
      return copies.map(({ ref }) => ref);
    },
    async loadImages(refs) {
      return Promise.all(
        refs.map(async (ref) => {
          const { name, mimeType, sha256 } = ref;
          const path = attachmentPath(ref);
          const bytes = await readFile(path).catch((error: unknown) => {
            throw new AttachmentUnavailableError(name, error);
          });
          if (digestOf(bytes) !== sha256) throw new AttachmentUnavailableError(name);
          return { name, mimeType, data: bytes.toString('base64') };
        }),
      );
    },
  };
}

function copyOf({ name, data }: TurnImage, index: number): { ref: AttachmentRef; bytes: Buffer } {
  const bytes = Buffer.from(data, 'base64');
  const mimeType = pictureTypeOf(bytes);
  const called = name ?? `${index + 1}`;
  if (mimeType === undefined) throw new AttachmentUnavailableError(called);
  const file = `${randomUUID()}.${ENDINGS[mimeType]}`;
  return { ref: { name: called, file, mimeType, sha256: digestOf(bytes) }, bytes };
}

function digestOf(bytes: Buffer): string {
  return createHash('sha256').update(bytes).digest('hex');
}
