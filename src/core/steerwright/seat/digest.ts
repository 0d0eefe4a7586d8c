import { z } from 'zod';
import { excerpt } from '../../../shared/common/cutText.ts';
import type { ResumeHandle } from '../../session/contract.ts';
import type { Setting } from '../../storage/settings/setting.ts';

/** How many turns are kept for a conversation that may have to know of them. */
export const SEAT_DIGEST_KEPT = 20;
/** How much of them another conversation is told. */
export const SEAT_DIGEST_TURNS = 8;
export const SEAT_DIGEST_TOOLS = 12;
export const SEAT_DIGEST_EXCERPT_CHARS = 240;

/** One turn that a seat served, for the seat that may follow it: another conversation knows nothing of it. */
const digestEntrySchema = z
  .object({
    /** The conversation that served it. */
    seat: z.string(),
    at: z.number(),
    /** What started the turn. */
    trigger: z.string(),
    /** The captain's words that it read. */
    asked: z.array(z.string()).readonly(),
    tools: z.array(z.string()).readonly(),
    said: z.string(),
    failed: z.boolean(),
  })
  .readonly();
export type DigestEntry = z.infer<typeof digestEntrySchema>;

/** The last turns, the oldest first. They are kept, since a seat is left after a restart too. */
export const SEAT_DIGEST: Setting<readonly DigestEntry[]> = {
  key: 'steerwrightDigest',
  schema: z.array(digestEntrySchema).readonly(),
  fallback: [],
};

/** Two sessions on the same conversation are one seat, whatever account and model they run on. */
export function seatIdentity(handle: ResumeHandle): string {
  return `${handle.backend}:${handle.backend === 'pi' ? handle.sessionFile : handle.sessionId}`;
}

export function appendDigest(digest: readonly DigestEntry[], entry: DigestEntry): readonly DigestEntry[] {
  const { asked, tools, said } = entry;
  const short = {
    ...entry,
    asked: asked.map(excerptOf),
    tools: tools.slice(0, SEAT_DIGEST_TOOLS),
    said: excerptOf(said),
  };
  return [...digest, short].slice(-SEAT_DIGEST_KEPT);
}

/** The last turns as the next seat is told of them, the oldest first. */
export function digestFor(
  digest: readonly DigestEntry[],
): readonly Pick<DigestEntry, 'asked' | 'tools' | 'said' | 'failed'>[] {
  return digest
    .slice(-SEAT_DIGEST_TURNS)
    .map(({ asked, tools, said, failed }) => ({ asked, tools, said, failed }));
}

function excerptOf(words: string): string {
  return excerpt(words.replace(/\s+/g, ' ').trim(), SEAT_DIGEST_EXCERPT_CHARS);
}
