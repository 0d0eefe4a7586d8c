import { ForgeError } from '../failures.ts';

/** An artifact taken whole holds at most this much. */
const WHOLE_MAX_BYTES = 64 * 1024 * 1024;

/** The archive that a run left at its host's storage, read in parts. */
export interface ArchiveRanges {
  readonly size: number;
  /** The bytes from `start` on and before `end`. */
  bytes(start: number, end: number): Promise<Buffer>;
}

/** The storage answered a part with the whole archive, of which nothing was read. */
export class WholeArchiveSentError extends Error {
  override readonly name = 'WholeArchiveSentError';

  constructor() {
    super('The storage did not send the part of the archive asked for.');
  }
}

/** Refuses an artifact that is too large to be taken whole. */
export function requireTakeable(name: string, size: number, taken: 'parts' | 'whole'): void {
  if (taken === 'parts' || size <= WHOLE_MAX_BYTES) return;
  throw new ForgeError('refused', `Artifact ${name} is over the 64 MiB limit; take files of it`);
}

/**
 * An archive whose parts are asked for with these headers. Whoever sends all of it for a part is refused before its body
 * is read.
 */
export async function rangesFrom(
  place: string,
  ask: (headers: Readonly<Record<string, string>>) => Promise<Response>,
): Promise<ArchiveRanges> {
  const part = async (start: number, end: number): Promise<Response> => {
    const answer = await ask({ Range: `bytes=${start}-${end - 1}` });
    if (answer.status === 206) return answer;
    await leaveUnread(answer);
    throw new WholeArchiveSentError();
  };
  const first = await part(0, 1);
  await leaveUnread(first);
  const size = Number(/\/(\d+)$/.exec(first.headers.get('content-range') ?? '')?.[1]);
  if (!Number.isSafeInteger(size)) throw new WholeArchiveSentError();
  return {
    size,
    async bytes(start, end) {
      const answer = await part(start, end);
      const range = `bytes ${start}-${end - 1}/${size}`;
      if (answer.headers.get('content-range') !== range) {
        await leaveUnread(answer);
        throw new WholeArchiveSentError();
      }
      const bytes = await answer.arrayBuffer().catch(() => undefined);
      if (bytes?.byteLength === end - start) return Buffer.from(bytes);
      throw brokeOff(place);
    },
  };
}

/** A body that broke off by itself needs no more. */
export async function leaveUnread({ body }: Response): Promise<void> {
  await body?.cancel().catch(() => {});
}

export function brokeOff(place: string): ForgeError {
  return new ForgeError('transient', `${place}'s storage broke off`);
}
