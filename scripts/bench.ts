// `npm run bench` measures everything, `npm run bench -- core` only what begins so. Each file of scripts/bench is a
// group and exports its measurements as an async generator of figures:
//
//   export default async function* (): AsyncGenerator<Figure> {
//     yield atMost('core start on a fresh folder', await medianMs(startOnFreshFolder), 'ms', 300);
//   }

import './browser.ts';
import { globSync } from 'node:fs';
import { basename, join } from 'node:path';
import { type MeasureGroup, showFigures } from './figures.ts';

const groups: Record<string, MeasureGroup> = {};
for (const file of globSync('*.ts', { cwd: join(import.meta.dirname, 'bench') }).toSorted()) {
  const { default: measure }: { default: MeasureGroup } = await import(`./bench/${file}`);
  groups[basename(file, '.ts')] = measure;
}
const met = await showFigures(groups, process.argv.slice(2).join(' '), console.log);
process.exitCode = met ? 0 : 1;
