import { type MediaBytes, readMedia, refuseMedia } from './mediaBytes.ts';
import type { PictureSize } from './png.ts';

/**
 * The size of a structurally complete WebP: as long as it states, every chunk within it, and a picture among them.
 * Nothing for any other file.
 */
export function webpSize(bytes: Uint8Array): PictureSize | undefined {
  const read = readMedia(bytes, 'ends early', (file) => {
    if (file.letters(4) !== 'RIFF') refuseMedia('is no WebP');
    const content = file.part(file.uint32LE());
    if (content.letters(4) !== 'WEBP') refuseMedia('is no WebP');
    let canvas: PictureSize | undefined;
    let picture: PictureSize | undefined;
    while (content.left > 0) {
      const type = content.letters(4);
      const length = content.uint32LE();
      const chunk = content.part(length);
      if (length % 2 === 1) content.skip(1);
      if (type === 'VP8X') canvas = canvasIn(chunk);
      else if (type === 'VP8 ') picture ??= lossyIn(chunk);
      else if (type === 'VP8L') picture ??= losslessIn(chunk);
      else if (type === 'ANMF') picture ??= canvas;
    }
    return picture === undefined ? refuseMedia('holds no picture') : (canvas ?? picture);
  });
  return 'refused' in read ? undefined : read;
}

function canvasIn(chunk: MediaBytes): PictureSize {
  chunk.skip(4);
  const side = () => chunk.uint16LE() + chunk.byte() * 0x1_0000 + 1;
  return { width: side(), height: side() };
}

function lossyIn(chunk: MediaBytes): PictureSize {
  chunk.skip(3);
  if (chunk.byte() !== 0x9d || chunk.byte() !== 0x01 || chunk.byte() !== 0x2a) refuseMedia('is broken');
  // The two highest bits of each side only say how a player may scale it.
  const side = () => chunk.uint16LE() & 0x3fff;
  const size = { width: side(), height: side() };
  return size.width === 0 || size.height === 0 ? refuseMedia('has no size') : size;
}

function losslessIn(chunk: MediaBytes): PictureSize {
  if (chunk.byte() !== 0x2f) refuseMedia('is broken');
  const sides = chunk.uint32LE();
  return { width: (sides & 0x3fff) + 1, height: ((sides >>> 14) & 0x3fff) + 1 };
}
