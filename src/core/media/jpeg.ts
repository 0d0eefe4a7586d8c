import { type MediaBytes, readMedia, refuseMedia } from './mediaBytes.ts';
import type { PictureSize } from './png.ts';

const BEGIN = 0xd8;
const END = 0xd9;
const SCAN = 0xda;

/**
 * The size of a structurally complete JPEG: every segment within the file, a frame with a size, at least one scan, and
 * the end marker. What cameras append after that is left alone. Nothing for any other file.
 */
export function jpegSize(bytes: Uint8Array): PictureSize | undefined {
  const read = readMedia(bytes, 'ends early', (file) => {
    if (file.byte() !== 0xff || file.byte() !== BEGIN) refuseMedia('is no JPEG');
    let size: PictureSize | undefined;
    let hasScan = false;
    for (let marker = markerIn(file); marker !== END; marker = hasScan ? afterScan(file) : markerIn(file)) {
      if (isAlone(marker)) continue;
      const segment = file.part(file.uint16() - 2);
      if (isFrame(marker)) size = sizeIn(segment);
      if (marker === SCAN) hasScan = true;
    }
    return size !== undefined && hasScan ? size : refuseMedia('holds no picture');
  });
  return 'refused' in read ? undefined : read;
}

/** The next marker, which any number of filling bytes may stand before. */
function markerIn(file: MediaBytes): number {
  if (file.byte() !== 0xff) refuseMedia('is broken');
  let marker = file.byte();
  while (marker === 0xff) marker = file.byte();
  return marker;
}

/** The next marker once the picture's data has begun: there, the byte that opens one also stands for itself. */
function afterScan(file: MediaBytes): number {
  for (;;) {
    file.skipTo(0xff);
    const marker = markerIn(file);
    if (marker !== 0) return marker;
  }
}

/** Markers without a segment: a restart within the data, and one for private use. */
function isAlone(marker: number): boolean {
  return marker === 0x01 || (marker >= 0xd0 && marker <= 0xd7);
}

/** Frames of every kind; three markers among theirs are tables. */
function isFrame(marker: number): boolean {
  return marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
}

function sizeIn(frame: MediaBytes): PictureSize {
  frame.skip(1);
  const height = frame.uint16();
  const width = frame.uint16();
  return width === 0 || height === 0 ? refuseMedia('has no size') : { width, height };
}
