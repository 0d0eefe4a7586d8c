// Waits for the check of a card's sounds.

import { readMovie } from './boxes.ts';
import { type MediaBytes, type RefusedMedia, readMedia, refuseMedia } from './mediaBytes.ts';

export interface SoundClip {
  readonly kind: 'm4a' | 'mp3' | 'wav';
  readonly durationMs: number;
}

/** The largest clip; how long it plays is not limited. */
export const SOUND_CLIP_MAX_BYTES = 10 * 1024 * 1024;

/** From here on a stated size only says that the length wasn't known yet when the clip began to be written. */
const UNKNOWN_SIZE = 0x7fff_0000;

const OTHER_FILE = 'is no M4A, MP3 or WAV file';

/** Reads a sound clip in one of the formats that voice tools write, by its structure. */
export function readSoundClip(bytes: Uint8Array): SoundClip | RefusedMedia {
  if (bytes.length > SOUND_CLIP_MAX_BYTES) {
    return { refused: `is larger than ${SOUND_CLIP_MAX_BYTES / 1024 / 1024} MB` };
  }
  return readMedia(bytes, 'is not a whole sound clip: it ends too early', (file) => {
    const beginning = Buffer.from(bytes.subarray(0, 12)).toString('latin1');
    if (beginning.startsWith('RIFF') && beginning.startsWith('WAVE', 8))
      return { kind: 'wav', durationMs: wavDuration(file) };
    if (beginning.startsWith('ftyp', 4)) return { kind: 'm4a', durationMs: m4aDuration(file) };
    return { kind: 'mp3', durationMs: mp3Duration(file) };
  });
}

function m4aDuration(file: MediaBytes): number {
  const { durationMs, tracks } = readMovie(file, OTHER_FILE);
  const isSound = tracks.some(({ kind }) => kind === 'soun') && !tracks.some(({ kind }) => kind === 'vide');
  return isSound ? durationMs : refuseMedia(OTHER_FILE);
}

function wavDuration(file: MediaBytes): number {
  file.skip(12);
  let bytesPerSecond = 0;
  for (;;) {
    const chunk = file.letters(4);
    const stated = file.uint32LE();
    const size = stated < UNKNOWN_SIZE ? stated : file.left;
    if (chunk === 'data') {
      file.skip(size);
      return bytesPerSecond === 0 ? refuseMedia(OTHER_FILE) : Math.round((size / bytesPerSecond) * 1_000);
    }
    const content = file.part(size);
    if (size % 2 === 1) file.skip(1);
    if (chunk !== 'fmt ') continue;
    content.skip(8);
    bytesPerSecond = content.uint32LE();
  }
}

const KILOBITS = {
  1: [0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320],
  2: [0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160],
} as const;
const SAMPLE_RATES = [44_100, 48_000, 32_000] as const;
/** Which part of those rates each version's bits stand for; the second combination is none. */
const RATE_DIVISORS = [4, undefined, 2, 1] as const;

/** Walks the frames from the first to the last, between the tags that may stand around them. */
function mp3Duration(file: MediaBytes): number {
  let seconds = 0;
  let frames = 0;
  while (file.left > 0) {
    const mark = file.letters(3);
    if (mark === 'ID3') {
      file.skip(3);
      file.skip(file.take(4).reduce((size, byte) => size * 128 + (byte & 0x7f), 0));
    } else if (mark === 'TAG') {
      file.skip(125);
    } else {
      const frame = frameOf([...mark].map((letter) => letter.charCodeAt(0)));
      file.skip(frame.length - 3);
      seconds += frame.seconds;
      frames += 1;
    }
  }
  return frames === 0 ? refuseMedia(OTHER_FILE) : Math.round(seconds * 1_000);
}

/** One frame of layer III by the first bytes of its header. */
function frameOf([sync = 0, kind = 0, rates = 0]: readonly number[]): { length: number; seconds: number } {
  const divisor = RATE_DIVISORS[(kind >> 3) & 0x03];
  const isLayer3 = ((kind >> 1) & 0x03) === 1;
  if (sync !== 0xff || kind >> 5 !== 0x07 || !isLayer3 || divisor === undefined)
    return refuseMedia(OTHER_FILE);
  const kilobits = KILOBITS[divisor === 1 ? 1 : 2][rates >> 4];
  const sampleRate = SAMPLE_RATES[(rates >> 2) & 0x03];
  if (!kilobits || sampleRate === undefined) return refuseMedia(OTHER_FILE);
  const samples = divisor === 1 ? 1_152 : 576;
  const rate = sampleRate / divisor;
  const padding = (rates >> 1) & 0x01;
  return { length: Math.floor(((samples / 8) * kilobits * 1_000) / rate) + padding, seconds: samples / rate };
}
