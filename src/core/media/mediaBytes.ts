/** Why a media file is not taken: the rest of a sentence that begins with the file's name. */
export interface RefusedMedia {
  readonly refused: string;
}

class MediaRefusal extends Error {}

/** Ends the reading of a file that is not what it should be. */
export function refuseMedia(reason: string): never {
  throw new MediaRefusal(reason);
}

/** Runs a reader over a file's bytes; a step beyond the last byte refuses the file with `endsEarly`. */
export function readMedia<Facts>(
  bytes: Uint8Array,
  endsEarly: string,
  read: (reader: MediaBytes) => Facts,
): Facts | RefusedMedia {
  try {
    return read(new MediaBytes(bytes, endsEarly));
  } catch (error) {
    if (error instanceof MediaRefusal) return { refused: error.message };
    throw error;
  }
}

/** A place in a file's bytes that moves on with each step, and never past the end. */
export class MediaBytes {
  readonly #bytes: Uint8Array;
  readonly #view: DataView;
  readonly #endsEarly: string;
  #at = 0;

  constructor(bytes: Uint8Array, endsEarly: string) {
    this.#bytes = bytes;
    this.#view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    this.#endsEarly = endsEarly;
  }

  get left(): number {
    return this.#bytes.length - this.#at;
  }

  byte(): number {
    return this.#view.getUint8(this.#step(1));
  }

  uint16LE(): number {
    return this.#view.getUint16(this.#step(2), true);
  }

  uint16(): number {
    return this.#view.getUint16(this.#step(2));
  }

  uint32LE(): number {
    return this.#view.getUint32(this.#step(4), true);
  }

  uint32(): number {
    return this.#view.getUint32(this.#step(4));
  }

  /** A whole number of 64 bits; one beyond what a file can hold reads as too large, which no step can take. */
  uint64(): number {
    return Number(this.#view.getBigUint64(this.#step(8)));
  }

  letters(count: number): string {
    return String.fromCharCode(...this.take(count));
  }

  take(count: number): Uint8Array {
    const from = this.#step(count);
    return this.#bytes.subarray(from, from + count);
  }

  skip(count: number): void {
    this.#step(count);
  }

  /** Goes on to the next byte of this value, which is not read yet. */
  skipTo(value: number): void {
    const at = this.#bytes.indexOf(value, this.#at);
    if (at < 0) refuseMedia(this.#endsEarly);
    this.#at = at;
  }

  /** The next bytes as a file of their own. */
  part(length: number): MediaBytes {
    return new MediaBytes(this.take(length), this.#endsEarly);
  }

  #step(count: number): number {
    if (count < 0 || count > this.left) refuseMedia(this.#endsEarly);
    const from = this.#at;
    this.#at += count;
    return from;
  }
}
