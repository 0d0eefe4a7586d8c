// Takes pictures of the stage's gallery into out/gallery. Each word is what the gallery's address asks for, which
// src/renderer/src/stageGallery/main.tsx tells, with "wide" and "high" for the picture's size and "as" for its name:
//
//   node scripts/stagePictures.ts 'pieces=clip&at=0,200,400&size=140&look=light'

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PageStage } from '../test/standins/page.ts';

const PICTURES = join(import.meta.dirname, '../out/gallery');

mkdirSync(PICTURES, { recursive: true });
const stage = new PageStage();
try {
  for (const [index, word] of process.argv.slice(2).entries()) {
    const asked = new URLSearchParams(word);
    const size = { width: Number(asked.get('wide') ?? 1280), height: Number(asked.get('high') ?? 800) };
    const { window, person } = await stage.open('stage-gallery', `?${asked}`, size);
    const path = join(PICTURES, `stage-${asked.get('as') ?? index + 1}.png`);
    writeFileSync(path, await person.picture());
    console.log(path);
    if (index < process.argv.length - 3) await window.close();
  }
} finally {
  await stage.close();
}
