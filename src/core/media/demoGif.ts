import { pictureTypeOf } from '../../shared/common/pictureType.ts';
import { type MediaBytes, type RefusedMedia, readMedia, refuseMedia } from './mediaBytes.ts';

/** What a GIF states of itself. */
export interface DemoGif {
  readonly width: number;
  readonly height: number;
  readonly durationMs: number;
  readonly loopsForever: boolean;
}

const FAULTY = 'is not a structurally valid GIF:';
const IMAGE = 0x2c;
const EXTENSION = 0x21;
const TRAILER = 0x3b;
const TIMING = 0xf9;
const APPLICATION = 0xff;
/** Players show a picture without a sensible delay for a tenth of a second. */
const DEFAULT_DELAY_MS = 100;
const SHORTEST_DELAY_MS = 20;

export function isGif(bytes: Uint8Array): boolean {
  return pictureTypeOf(bytes) === 'image/gif';
}

/** Reads a recording in the form of a GIF, from its header to its trailer. */
export function readDemoGif(bytes: Uint8Array): DemoGif | RefusedMedia {
  return readMedia(bytes, `${FAULTY} it ends before its trailer`, (file) => {
    if (!/^GIF8[79]a$/.test(file.letters(6))) refuseMedia('is no GIF');
    const width = file.uint16LE();
    const height = file.uint16LE();
    if (width === 0 || height === 0) refuseMedia(`${FAULTY} it has no size`);
    const flags = file.byte();
    file.skip(2);
    skipColours(file, flags);
    let pictures = 0;
    let durationMs = 0;
    let delay = DEFAULT_DELAY_MS;
    let loopsForever = false;
    for (;;) {
      const block = file.byte();
      if (block === TRAILER) break;
      if (block === IMAGE) {
        file.skip(8);
        skipColours(file, file.byte());
        file.skip(1);
        subBlocks(file);
        pictures += 1;
        durationMs += delay;
        delay = DEFAULT_DELAY_MS;
      } else if (block === EXTENSION) {
        const label = file.byte();
        const [first, second] = subBlocks(file);
        if (label === TIMING && first?.length === 4) delay = delayOf(first);
        if (label === APPLICATION && first && String.fromCharCode(...first) === 'NETSCAPE2.0') {
          loopsForever = second?.length === 3 && second[0] === 1 && second[1] === 0 && second[2] === 0;
        }
      } else {
        refuseMedia(`${FAULTY} it holds a block of no known kind`);
      }
    }
    if (pictures === 0) refuseMedia(`${FAULTY} it holds no picture`);
    return { width, height, durationMs, loopsForever };
  });
}

/** A table of colours follows where the flags say so. */
function skipColours(file: MediaBytes, flags: number): void {
  if (flags & 0x80) file.skip(3 * 2 ** ((flags & 0x07) + 1));
}

/** A chain of blocks, each behind its size, up to one of size 0. */
function subBlocks(file: MediaBytes): readonly Uint8Array[] {
  const blocks: Uint8Array[] = [];
  for (let size = file.byte(); size !== 0; size = file.byte()) blocks.push(file.take(size));
  return blocks;
}

/** The delay is kept in hundredths of a second. */
function delayOf([, low = 0, high = 0]: Uint8Array): number {
  const stated = (low + 256 * high) * 10;
  return stated < SHORTEST_DELAY_MS ? DEFAULT_DELAY_MS : stated;
}
