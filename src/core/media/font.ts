// Waits for the check of a card's fonts.

import { type MediaBytes, type RefusedMedia, readMedia, refuseMedia } from './mediaBytes.ts';

export interface FontFile {
  readonly kind: 'ttf' | 'otf' | 'ttc' | 'woff' | 'woff2';
}

const DAMAGED = 'is a damaged or incomplete font: copy it again from where it came from, or save it anew';
const NO_FONT = 'is no font that the app can keep: save it as TrueType, OpenType or WOFF';

/** The tables without which no text can be set. */
const NEEDED_TABLES = ['cmap', 'head', 'hhea', 'hmtx', 'maxp'] as const;

/** More than any font has: a file that claims more could keep its reader busy for hours. */
const TABLES_MAX = 256;
const COLLECTION_MAX = 1_024;

/** Checks that a font's tables are there and lie within the file; whether it loads, a page has to tell. */
export function readFont(bytes: Uint8Array): FontFile | RefusedMedia {
  return readMedia(bytes, DAMAGED, (file) => {
    switch (file.letters(4)) {
      case '\0\x01\0\0':
      case 'true':
        checkTables(file, bytes.length);
        return { kind: 'ttf' };
      case 'OTTO':
        checkTables(file, bytes.length);
        return { kind: 'otf' };
      case 'ttcf':
        checkCollection(file, bytes);
        return { kind: 'ttc' };
      case 'wOFF':
        checkLength(file, bytes.length);
        checkPackedTables(file, bytes.length);
        return { kind: 'woff' };
      case 'wOF2':
        checkLength(file, bytes.length);
        return { kind: 'woff2' };
      default:
        return refuseMedia(NO_FONT);
    }
  });
}

function checkTables(file: MediaBytes, fileBytes: number): void {
  const count = file.uint16();
  if (count > TABLES_MAX) refuseMedia(DAMAGED);
  file.skip(6);
  const names = Array.from({ length: count }, () => {
    const name = file.letters(4);
    file.skip(4);
    if (file.uint32() + file.uint32() > fileBytes) refuseMedia(DAMAGED);
    return name;
  });
  if (!NEEDED_TABLES.every((name) => names.includes(name))) refuseMedia(DAMAGED);
}

/** Several fonts that share tables: each has a directory of its own somewhere in the file. */
function checkCollection(file: MediaBytes, bytes: Uint8Array): void {
  file.skip(4);
  const count = file.uint32();
  if (count === 0 || count > COLLECTION_MAX) refuseMedia(DAMAGED);
  for (let font = 0; font < count; font += 1) {
    readFontAt(bytes, file.uint32());
  }
}

function readFontAt(bytes: Uint8Array, offset: number): void {
  const read = readMedia(bytes, DAMAGED, (file) => {
    file.skip(offset + 4);
    checkTables(file, bytes.length);
    return {};
  });
  if ('refused' in read) refuseMedia(DAMAGED);
}

/** A WOFF file states its own length. */
function checkLength(file: MediaBytes, fileBytes: number): void {
  file.skip(4);
  if (file.uint32() !== fileBytes) refuseMedia(DAMAGED);
}

function checkPackedTables(file: MediaBytes, fileBytes: number): void {
  const count = file.uint16();
  file.skip(30);
  const names = Array.from({ length: count }, () => {
    const name = file.letters(4);
    const offset = file.uint32();
    const packed = file.uint32();
    const whole = file.uint32();
    file.skip(4);
    if (offset + packed > fileBytes || packed > whole) refuseMedia(DAMAGED);
    return name;
  });
  if (!NEEDED_TABLES.every((name) => names.includes(name))) refuseMedia(DAMAGED);
}
