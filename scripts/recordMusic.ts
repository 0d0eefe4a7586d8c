// Records music into out/music, to be listened to. Each word names a style, and the level of the crew after a colon:
//
//   node scripts/recordMusic.ts cold-sleep:1 star-cruise:2

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PageStage } from '../test/standins/page.ts';

const MUSIC = join(import.meta.dirname, '../out/music');
const SECONDS = 60;
const SAMPLE_RATE = 44_100;
const FRAME_BYTES = 4;

mkdirSync(MUSIC, { recursive: true });
const stage = new PageStage();
try {
  const { person } = await stage.open('music-gallery');
  for (const word of process.argv.slice(2)) {
    const [style, level = '2'] = word.split(':');
    const samples = await person.read(
      `musicMeasures.samples(${JSON.stringify(style)}, ${Number(level)}, ${SECONDS}, ${SAMPLE_RATE})`,
    );
    const path = join(MUSIC, `${style}-${level}.wav`);
    writeFileSync(path, wave(Buffer.from(String(samples), 'base64')));
    console.log(path);
  }
} finally {
  await stage.close();
}

/** A wave file of two channels with 16 bits each. */
function wave(samples: Buffer): Buffer {
  const head = Buffer.alloc(44);
  head.write('RIFF', 0);
  head.writeUInt32LE(36 + samples.length, 4);
  head.write('WAVEfmt ', 8);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(2, 22);
  head.writeUInt32LE(SAMPLE_RATE, 24);
  head.writeUInt32LE(SAMPLE_RATE * FRAME_BYTES, 28);
  head.writeUInt16LE(FRAME_BYTES, 32);
  head.writeUInt16LE(16, 34);
  head.write('data', 36);
  head.writeUInt32LE(samples.length, 40);
  return Buffer.concat([head, samples]);
}
