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
