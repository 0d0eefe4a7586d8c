/** What a recording is by a player that decoded it, or by what its own file states. */
export interface RecordingFacts {
  readonly width: number;
  readonly height: number;
  readonly durationMs: number;
}

/** Decodes a recording; rejects when it can't be played. */
export type MediaProbe = (file: {
  readonly bytes: Uint8Array;
  readonly contentType: string;
}) => Promise<RecordingFacts>;

/** How far a player's length may be off the stated one; a tenth of that where it is more. */
const LENGTH_OFF_MS = 500;

/** Whether a player found what the file states of itself. */
export function probeAgrees(stated: RecordingFacts, played: RecordingFacts): boolean {
  return (
    played.width === stated.width &&
    played.height === stated.height &&
    Math.abs(played.durationMs - stated.durationMs) <= Math.max(LENGTH_OFF_MS, stated.durationMs / 10)
  );
}
