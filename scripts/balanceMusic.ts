// Measures the app's music in a headless browser, each layer by itself and then each crew level, and writes into
// src/shared/ambient/layerLoudness.ts how loud they are. Run it after a change of a style, an instrument or the room; words
// name the styles to measure instead of all.

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { LAYER_LOUDNESS, LEVEL_TRIMS } from '../src/shared/ambient/layerLoudness.ts';
import { fieldNames } from '../src/shared/common/fieldNames.ts';
import { mapFields } from '../src/shared/common/mapFields.ts';
import { AMBIENT_STYLES, isAmbientStyle } from '../src/shared/looks/ambientStyles.ts';
import { PageStage } from '../test/standins/page.ts';

const FILE = join(import.meta.dirname, '../src/shared/ambient/layerLoudness.ts');
const LAYER_SECONDS = 24;
const LAYER_SAMPLE_RATE = 16_000;
/** Long enough for several progressions. */
const LEVEL = { seconds: 120, sampleRate: 8000, seed: 1 };
/** How loud each crew level is to be, in decibels. */
const WANTED = [-20, -19, -18];

const layersSchema = z.record(z.string(), z.number());
const levelsSchema = z.array(z.object({ loudness: z.number() }));

const asked = process.argv.slice(2).filter(isAmbientStyle);
const loudness: Record<string, Readonly<Record<string, number>>> = { ...LAYER_LOUDNESS };
const trims: Record<string, readonly number[]> = { ...LEVEL_TRIMS };
const stage = new PageStage();
try {
  const { person } = await stage.open('music-gallery');
  for (const id of asked.length > 0 ? asked : fieldNames(AMBIENT_STYLES)) {
    const layers = layersSchema.parse(
      await person.read(`musicMeasures.layers('${id}', ${LAYER_SECONDS}, ${LAYER_SAMPLE_RATE})`),
    );
    const measured = mapFields(layers, (layer) => rounded(layers[layer] ?? 0));
    const levels = levelsSchema.parse(
      await person.read(`musicMeasures.levels('${id}', ${JSON.stringify({ ...LEVEL, loudness: measured })})`),
    );
    loudness[id] = measured;
    // They were measured with the trims that they have.
    trims[id] = LEVEL_TRIMS[id].map((trim, level) =>
      rounded(trim + (WANTED[level] ?? 0) - (levels[level]?.loudness ?? 0)),
    );
    console.log(id, measured, trims[id]);
  }
} finally {
  await stage.close();
}
writeFileSync(
  FILE,
  `// Written by \`node scripts/balanceMusic.ts\`.

import type { AmbientStyle } from '../looks/ambientStyles.ts';

/** How loud each layer of a style is by itself, in decibels. */
export const LAYER_LOUDNESS: Readonly<Record<AmbientStyle, Readonly<Record<string, number>>>> = {
${Object.entries(loudness)
  .map(([id, layers]) => {
    const rows = Object.entries(layers).map(([layer, decibels]) => `    ${layer}: ${decibels},\n`);
    return `  '${id}': {\n${rows.join('')}  },\n`;
  })
  .join('')}};

/** By how many decibels each crew level of a style is played louder, so that all styles are alike. */
export const LEVEL_TRIMS: Readonly<Record<AmbientStyle, readonly [number, number, number]>> = {
${Object.entries(trims)
  .map(([id, levels]) => `  '${id}': [${levels.join(', ')}],\n`)
  .join('')}};
`,
);

function rounded(decibels: number): number {
  return Math.round(decibels * 10) / 10;
}
