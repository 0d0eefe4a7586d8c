/*
 * Builds small media files byte by byte and checks that the readers return what the files state,
 * or refuse them once a piece is cut off or altered. The byte helpers put the files together, and
 * the MP4 builder serves both the video and the sound tests. Lengths and offsets are written out
 * by hand, so a change to one part of a built file means working out the numbers that depend on it
 * again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  CLEAR_WEBP,
  JPEG,
  LOSSLESS_WEBP,
  MP4,
  PROGRESSIVE_JPEG,
  WEBP,
} from '../../../test/standins/smallMedia.ts';
import { isGif, readDemoGif } from './demoGif.ts';
import { readDemoVideo } from './demoVideo.ts';
import { readFont } from './font.ts';
import { probeAgrees } from './mediaProbe.ts';
import { readPicture } from './picture.ts';
import { pngSize } from './png.ts';
import { readSoundClip, SOUND_CLIP_MAX_BYTES } from './soundClip.ts';

/**
 * A number becomes one byte and a string one byte per character, so wider values have to go
 * through u32 or u32le.
 */
const bytes = (...parts: readonly (string | number | Uint8Array)[]) =>
  Buffer.concat(
    parts.map((part) =>
      typeof part === 'number'
        ? Buffer.from([part])
        : typeof part === 'string'
          ? Buffer.from(part, 'latin1')
          : part,
    ),
  );
const u32 = (value: number) => {
  const buffer = Buffer.alloc(4);
  buffer.writeUInt32BE(value);
  return buffer;
};
const u32le = (value: number) => u32(value).reverse();
const zeros = (count: number) => Buffer.alloc(count);

const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

test('only a PNG that is whole from its header to its end has a size', () => {
  assert.deepEqual(pngSize(PNG), { width: 1, height: 1 });
  // The view starts two bytes into its memory, which catches a reader that ignores a view's byte
  // offset.
  assert.deepEqual(pngSize(bytes('xx', PNG).subarray(2)), { width: 1, height: 1 });
  const noWidth = Buffer.from(PNG);
  // The width follows the 8-byte signature and the first chunk's 4-byte length and 4-byte type,
  // hence offset 16.
  noWidth.writeUInt32BE(0, 16);
  const broken = [PNG.subarray(0, 40), noWidth, bytes(PNG, 0), Buffer.from('a text named x.png'), zeros(0)];
  for (const file of broken) assert.equal(pngSize(file), undefined);
});

test('a picture is known by its whole structure', () => {
  const pictures = {
    jpg: [JPEG, PROGRESSIVE_JPEG, bytes(JPEG, 'more')],
    webp: [WEBP, LOSSLESS_WEBP, CLEAR_WEBP],
  };
  for (const [kind, files] of Object.entries(pictures)) {
    for (const file of files) assert.deepEqual(readPicture(file), { kind, width: 8, height: 5 });
  }
  assert.deepEqual(readPicture(PNG), { kind: 'png', width: 1, height: 1 });
  const cut = [JPEG, PROGRESSIVE_JPEG, WEBP, LOSSLESS_WEBP, CLEAR_WEBP].flatMap((file) => [
    file.subarray(0, -2),
    file.subarray(0, 24),
  ]);
  for (const file of [...cut, MP4, Buffer.from('a text')]) assert.equal(readPicture(file), undefined);
});

test('a player agrees on the size to the pixel, and on the length within half a second or a tenth of it', () => {
  const agrees = (stated: number, played: number, width = 640) =>
    probeAgrees({ width: 640, height: 360, durationMs: stated }, { width, height: 360, durationMs: played });
  // A tenth of 3,000 ms is just 300, so the half second decides: 499 off passes, 501 fails, and
  // exactly 500 still counts.
  assert.deepEqual([agrees(3_000, 3_499), agrees(3_000, 3_501), agrees(3_000, 2_500)], [true, false, true]);
  // For 10,000 ms the tenth, 1,000, is the wider bound. The last case has equal lengths and fails
  // by a single pixel.
  assert.deepEqual(
    [agrees(10_000, 11_000), agrees(10_000, 11_001), agrees(3_000, 3_000, 641)],
    [true, false, false],
  );
});

test('a GIF is read up to its trailer, with its length and its loop', () => {
  // The flags 0x80 announce the smallest colour table: 2 colours of 3 bytes, the 6 bytes that
  // follow.
  const screen = bytes('GIF89a', 2, 0, 3, 0, 0x80, 0, 0);
  const colours = zeros(6);
  const forever = bytes(0x21, 0xff, 11, 'NETSCAPE2.0', 3, 1, 0, 0, 0);
  // A delay of 50 hundredths is 500 ms and holds for the next picture alone. The second picture
  // falls back to 100 ms, which makes the 600 expected below.
  const slow = bytes(0x21, 0xf9, 4, 0, 50, 0, 0, 0);
  const picture = bytes(0x2c, zeros(8), 0, 2, 2, 0x44, 0x01, 0);
  const gif = bytes(screen, colours, slow, picture, picture, 0x3b);
  const facts = { width: 2, height: 3, durationMs: 600 };
  assert.deepEqual(readDemoGif(gif), { ...facts, loopsForever: false });
  const looping = bytes(screen, colours, forever, slow, picture, picture, 0x3b);
  assert.deepEqual(readDemoGif(looping), { ...facts, loopsForever: true });
  const cut = { refused: 'is not a structurally valid GIF: it ends before its trailer' };
  // The cuts fall in the screen header, in the first picture, in the second picture's data and
  // right before the trailer.
  for (const end of [10, 30, gif.length - 4, gif.length - 1]) {
    assert.deepEqual(readDemoGif(gif.subarray(0, end)), cut, `${end}`);
  }
  assert.deepEqual([isGif(gif), isGif(PNG), 'refused' in readDemoGif(PNG)], [true, false, true]);
});

const box = (type: string, ...content: readonly (string | number | Uint8Array)[]) => {
  const held = bytes(...content);
  return bytes(u32(held.length + 8), type, held);
};

/** A movie of three seconds with one track; a turned one is shown on its side. */
function movie(kind: string, turned = false): Buffer {
  // 3,000 units at 1,000 a second make three seconds. The 12 zeros are the version byte and the 11
  // bytes that the reader skips after it.
  const header = box('mvhd', zeros(12), u32(1_000), u32(3_000), zeros(80));
  // The reader takes a first matrix value of 0 as a turn and swaps the sides. Sizes are in
  // 1/65,536 of a pixel, hence the factors in the next box.
  const matrix = bytes(u32(turned ? 0 : 65_536), zeros(32));
  const shown = box('tkhd', zeros(40), matrix, u32(640 * 65_536), u32(360 * 65_536));
  const track = box('trak', shown, box('mdia', box('hdlr', zeros(8), kind, zeros(12))));
  return bytes(box('ftyp', 'isom', zeros(4)), box('moov', header, track), box('mdat', zeros(9)));
}

test('an MP4 is read by what its boxes state', () => {
  const video = movie('vide');
  assert.deepEqual(readDemoVideo(video), { width: 640, height: 360, durationMs: 3_000 });
  assert.deepEqual(readDemoVideo(movie('vide', true)), { width: 360, height: 640, durationMs: 3_000 });
  // A box of size 4 is smaller than its own 8-byte header. The 16 zeros read as one box of size 0
  // that runs to the end, so they fail for lacking "ftyp" and not for being cut.
  const refused: readonly (readonly [file: Buffer, reason: RegExp])[] = [
    [video.subarray(0, -1), /ends within one of its boxes/],
    [bytes(video, u32(4), 'free'), /ends within one of its boxes/],
    [movie('soun'), /no moving picture/],
    [bytes(box('ftyp', 'isom'), box('mdat')), /no MP4/],
    [zeros(16), /no MP4/],
  ];
  for (const [file, reason] of refused) {
    const read = readDemoVideo(file);
    assert.match('refused' in read ? read.refused : '', reason);
  }
});

test('a sound clip is M4A, MP3 or WAV, whole and not too large', () => {
  const samples = zeros(8_000);
  // 8,000 bytes of samples at 16,000 bytes a second last the 500 ms expected below.
  const format = bytes('fmt ', u32le(16), zeros(8), u32le(16_000), zeros(4));
  const wavOf = (size: number) => bytes('RIFF', zeros(4), 'WAVE', format, 'data', u32le(size), samples);
  const wav = wavOf(samples.length);
  // 128 kbit/s at 44,100 Hz without padding.
  const frame = bytes(0xff, 0xfb, 0x90, 0, zeros(413));
  // Each size byte of the tag carries 7 bits, so 1, 2 means 128 + 2 = 130, the number of zeros
  // that follow.
  const tag = bytes('ID3', 3, 0, 0, 0, 0, 1, 2, zeros(130));
  // 100 frames of 1,152 samples at 44,100 Hz last 2,612 ms; the tags at both ends must add
  // nothing.
  const mp3 = bytes(tag, ...Array.from({ length: 100 }, () => frame), 'TAG', zeros(125));
  // The second clip states the largest possible data size, yet its length has to come from the
  // bytes that are there.
  for (const clip of [wav, wavOf(0xffff_ffff)]) {
    assert.deepEqual(readSoundClip(clip), { kind: 'wav', durationMs: 500 });
  }
  assert.deepEqual(readSoundClip(mp3), { kind: 'mp3', durationMs: 2_612 });
  assert.deepEqual(readSoundClip(movie('soun')), { kind: 'm4a', durationMs: 3_000 });
  const large = bytes(wav, zeros(SOUND_CLIP_MAX_BYTES));
  for (const file of [wav.subarray(0, -1), mp3.subarray(0, -200), movie('vide'), PNG, zeros(0), large]) {
    assert.ok('refused' in readSoundClip(file));
  }
});

test('a font has its tables within the file', () => {
  const names = ['cmap', 'glyf', 'head', 'hhea', 'hmtx', 'maxp'];
  // Each entry takes 16 bytes: name, checksum, offset and length. All the tables may share one
  // place, since the reader checks just their names and ranges.
  const directory = (tables: readonly string[], start: number) =>
    bytes(0, tables.length, zeros(6), ...tables.flatMap((name) => [name, zeros(4), u32(start), u32(4)]));
  const font = bytes(0, 1, 0, 0, directory(names, 104), zeros(8));
  const collection = bytes('ttcf', zeros(4), u32(1), u32(16), 0, 1, 0, 0, directory(names, 128), zeros(8));
  const packed = names.flatMap((name) => [name, u32(180), u32(4), u32(4), zeros(4)]);
  // 44 bytes of header, six entries of 20 and 20 zeros make the stated 184, where the tables at
  // 180 also end.
  const woff = bytes('wOFF', zeros(4), u32(184), 0, names.length, zeros(30), ...packed, zeros(20));
  const woff2 = bytes('wOF2', zeros(4), u32(20), zeros(8));
  for (const [kind, file] of Object.entries({ ttf: font, ttc: collection, woff, woff2 })) {
    assert.deepEqual(readFont(file), { kind }, kind);
    assert.match(JSON.stringify(readFont(file.subarray(0, -9))), /copy it again|save it anew/, kind);
  }
  assert.match(
    JSON.stringify(readFont(bytes(0, 1, 0, 0, directory(['glyf'], 20), zeros(9)))),
    /incomplete font/,
  );
  assert.match(JSON.stringify(readFont(PNG)), /save it as TrueType/);
  // The count bytes 1, 1 mean 257, one above the limit. The needed names are present and the empty
  // ranges fit, so the count alone is the reason to refuse.
  const tables = Array.from({ length: 257 }, (_, index) => [names[index % names.length] ?? '', zeros(12)]);
  assert.ok('refused' in readFont(bytes(0, 1, 0, 0, 1, 1, zeros(6), ...tables.flat())));
});
