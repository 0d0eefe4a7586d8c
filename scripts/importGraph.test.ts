import assert from 'node:assert/strict';
import { test } from 'node:test';
import { circles, importGraph, reachedFrom } from './importGraph.ts';

test('every way in which one file names another is a lead of its kind', () => {
  const source = `import './a.css';
import type {
  B,
} from './b.ts';
import zod from 'zod';
export * from '../core/c.ts';
const d = await import('./d.ts');
type E = typeof import('./b.ts');
new Worker(new URL('./worker.ts', import.meta.url));
const entry = { main: './src/page/main.tsx' };
const all = 'src/library/*';
const data = join(import.meta.dirname, 'seeds');
const none = ['./gone.ts', 'core', 'from'];
`;
  const others = ['src/page/a.css', 'src/page/b.ts', 'src/core/c.ts', 'src/page/d.ts', 'src/page/worker.ts'];
  const more = ['src/page/main.tsx', 'src/library/x.ts', 'src/library/y.ts', 'src/page/seeds/deep/one.json'];
  const graph = importGraph(
    new Map([['src/page/file.ts', source], ...[...others, ...more].map((file) => [file, ''] as const)]),
  );
  assert.deepEqual(
    graph.get('src/page/file.ts')?.map(({ line, kind, target }) => `${line} ${kind} ${target}`),
    [
      '1 value src/page/a.css',
      '2 type src/page/b.ts',
      '6 value src/core/c.ts',
      '7 late src/page/d.ts',
      '8 type src/page/b.ts',
      '9 path src/page/worker.ts',
      '10 path src/page/main.tsx',
      '11 path src/library/x.ts',
      '11 path src/library/y.ts',
      '12 path src/page/seeds/deep/one.json',
    ],
  );
});

test('what is made leads to what it is made from', () => {
  const graph = importGraph(
    new Map([
      ['src/main/pages.ts', "const folder = join(import.meta.dirname, '../../out/pages');"],
      ['scripts/pages.ts', "const entry = './src/renderer/main.tsx';"],
      ['src/renderer/main.tsx', "import { hello } from '../shared/i18n/generated/catalog.js';"],
      ['src/shared/i18n/generated/catalog.js', ''],
      ['src/shared/i18n/sources/card/en.json', ''],
    ]),
  );
  assert(reachedFrom(graph, ['src/main/pages.ts']).has('src/shared/i18n/sources/card/en.json'));
});

test('a circle is found wherever it begins', () => {
  const next = new Map(Object.entries({ a: ['b', 'c'], b: ['c'], c: ['d', 'b'], d: [] }));
  assert.deepEqual(circles(next), [['b', 'c', 'b']]);
});
