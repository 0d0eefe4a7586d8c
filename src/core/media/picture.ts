import { jpegSize } from './jpeg.ts';
import { type PictureSize, pngSize } from './png.ts';
import { webpSize } from './webp.ts';

export interface Picture extends PictureSize {
  /** The ending of a file of this kind. */
  readonly kind: 'png' | 'jpg' | 'webp';
}

const SIZES = { png: pngSize, jpg: jpegSize, webp: webpSize } as const;

/** What picture a file is by its whole structure, never by its name; nothing for any other file. */
export function readPicture(bytes: Uint8Array): Picture | undefined {
  for (const kind of ['png', 'jpg', 'webp'] as const) {
    const size = SIZES[kind](bytes);
    if (size) return { kind, ...size };
  }
  return undefined;
}
