import { createHash } from 'node:crypto';
import { z } from 'zod';

const FILE_NAME = /^(?:[A-Za-z0-9][A-Za-z0-9._-]*|versions\/[A-Za-z0-9][A-Za-z0-9._-]*\.json)$/;

/** Names the snapshot of files that the feed serves now. */
export const FEED_POINTER = 'feeds/current.json';

const pointerSchema = z.object({
  schemaVersion: z.literal(1),
  prefix: z.string().regex(/^feed-snapshots\/[0-9a-f]{64}\/$/),
  files: z.array(z.string().regex(FILE_NAME)).refine((names) => new Set(names).size === names.length),
});
export type FeedPointer = z.infer<typeof pointerSchema>;

/** Throws for a pointer that could lead anywhere but into one snapshot. */
export function parseFeedPointer(text: string): FeedPointer {
  try {
    return pointerSchema.parse(JSON.parse(text));
  } catch (cause) {
    throw new Error('Invalid current feed snapshot', { cause });
  }
}

/** The pointer to a snapshot of these files, by name. The same files always make the same one. */
export function feedPointerTo(files: ReadonlyMap<string, string>): FeedPointer {
  const names = [...files.keys()].sort();
  const digests = names.map((name) => [name, sha256(files.get(name) ?? '')]);
  const id = sha256(JSON.stringify(digests));
  return pointerSchema.parse({ schemaVersion: 1, prefix: `feed-snapshots/${id}/`, files: names });
}

function sha256(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}
