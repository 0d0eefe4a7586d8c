import { excerpt } from '../../../../shared/common/cutText.ts';
import type { ResumeHandle } from '../../../session/contract.ts';

/** How many turns are kept for a conversation that may have to know of them. */
export const SEAT_DIGEST_KEPT = 20;
/** How much of them another conversation is told. */
export const SEAT_DIGEST_TURNS = 8;
export const SEAT_DIGEST_TOOLS = 12;
export const SEAT_DIGEST_EXCERPT_CHARS = 240;

/** One turn that a seat served, for the seat that may follow it: another conversation knows nothing of it. */
export interface DigestEntry {
  /** The conversation that served it. */
  readonly seat: string;
  readonly at: number;
  /** What started the turn. */
  readonly trigger: string;
  /** The captain's words that it read. */
  readonly asked: readonly string[];
  readonly tools: readonly string[];
  readonly said: string;
  readonly failed: boolean;
}

/** Two sessions on the same conversation are one seat, whatever account and model they run on. */
export function seatIdentity(handle: ResumeHandle): string {
  return `${handle.backend}:${handle.backend === 'pi' ? handle.sessionFile : handle.sessionId}`;
}

export function appendDigest(digest: readonly DigestEntry[], entry: DigestEntry): readonly DigestEntry[] {
  return [...digest, entry].slice(-SEAT_DIGEST_KEPT);
}

/** The last turns as the next seat is told of them, the oldest first. */
export function digestFor(
  digest: readonly DigestEntry[],
): readonly Pick<DigestEntry, 'asked' | 'tools' | 'said' | 'failed'>[] {
  const short = (words: string) => excerpt(words.replace(/\s+/g, ' ').trim(), SEAT_DIGEST_EXCERPT_CHARS);
  return digest.slice(-SEAT_DIGEST_TURNS).map(({ asked, tools, said, failed }) => ({
    asked: asked.map(short),
    tools: tools.slice(0, SEAT_DIGEST_TOOLS),
    said: short(said),
    failed,
  }));
}
