// Measures how loud each layer of the app's music is by itself, in a headless browser, and writes it into
// src/shared/ambient/layerLoudness.ts. Run it after a change of a style, an instrument or the room; words name the
// styles to measure instead of all.

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { LAYER_LOUDNESS } from '../src/shared/ambient/layerLoudness.ts';
import { fieldNames } from '../src/shared/common/fieldNames.ts';
import { AMBIENT_STYLES, isAmbientStyle } from '../src/shared/looks/ambientStyles.ts';
import { PageStage } from '../test/standins/page.ts';

const FILE = join(import.meta.dirname, '../src/shared/ambient/layerLoudness.ts');
const SECONDS = 24;
const SAMPLE_RATE = 16_000;

const asked = process.argv.slice(2).filter(isAmbientStyle);
const measured: Record<string, Readonly<Record<string, number>>> = { ...LAYER_LOUDNESS };
const stage = new PageStage();
try {
  const { person } = await stage.open('music-gallery');
  for (const id of asked.length > 0 ? asked : fieldNames(AMBIENT_STYLES)) {
    const found: unknown = await person.read(
      `musicMeasures.layers(${JSON.stringify(id)}, ${SECONDS}, ${SAMPLE_RATE})`,
    );
    measured[id] = Object.fromEntries(
      Object.entries(found ?? {}).map(([layer, loudness]) => [layer, Math.round(Number(loudness) * 10) / 10]),
    );
    console.log(id, measured[id]);
  }
} finally {
  await stage.close();
}
const source = `import type { AmbientStyle } from '../looks/ambientStyles.ts';

/** What \`node scripts/balanceMusic.ts\` measured: each layer of a style by itself, in decibels. */
export const LAYER_LOUDNESS: Readonly<Record<AmbientStyle, Readonly<Record<string, number>>>> = {
${Object.entries(measured)
  .map(([id, layers]) => {
    const rows = Object.entries(layers).map(([layer, loudness]) => `    ${layer}: ${loudness},\n`);
    return `  '${id}': {\n${rows.join('')}  },\n`;
  })
  .join('')}};
`;
writeFileSync(FILE, source);
