// Takes a picture of the design kit's gallery in each look, into out/gallery: both bases, every built-in theme,
// right to left, with longer words, and at twice the size. Words name the pictures to take instead of all.

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { BUILT_IN_THEMES } from '../src/shared/looks/builtInThemes.ts';
import { PageStage } from '../test/standins/page.ts';

const PICTURES = join(import.meta.dirname, '../out/gallery');
const SIZE = { width: 1360, height: 1360 };

const asked: Readonly<Record<string, string>> = {
  ...Object.fromEntries(
    ['dark', 'light', ...Object.keys(BUILT_IN_THEMES)].map((look) => [look, `?look=${look}`]),
  ),
  'right-to-left': '?language=ar-XB',
  'longer-words': '?look=light&language=en-XA',
  'twice-the-size': '?size=200',
};
const names = process.argv.length > 2 ? process.argv.slice(2) : Object.keys(asked);

mkdirSync(PICTURES, { recursive: true });
const stage = new PageStage();
for (const name of names) {
  const { window, person } = await stage.open('gallery', asked[name], SIZE);
  const path = join(PICTURES, `${name}.png`);
  writeFileSync(path, await person.picture());
  console.log(path);
  if (name !== names.at(-1)) await window.close();
}
await stage.close();
