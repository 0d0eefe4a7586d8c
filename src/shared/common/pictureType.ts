import type { ImageType } from '../records/attachment.ts';

/** How many leading bytes tell a picture. */
export const PICTURE_TYPE_BYTES = 12;

const PNG = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];
const JPEG = [0xff, 0xd8, 0xff];

/** What picture a file is by its leading bytes, never by its name or by what its sender calls it. */
export function pictureTypeOf(bytes: Uint8Array): ImageType | undefined {
  if (PNG.every((byte, index) => bytes[index] === byte)) return 'image/png';
  if (JPEG.every((byte, index) => bytes[index] === byte)) return 'image/jpeg';
  const letters = String.fromCharCode(...bytes.subarray(0, PICTURE_TYPE_BYTES));
  if (/^GIF8[79]a/.test(letters)) return 'image/gif';
  return letters.startsWith('RIFF') && letters.startsWith('WEBP', 8) ? 'image/webp' : undefined;
}
