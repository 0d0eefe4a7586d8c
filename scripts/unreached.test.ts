/*
 * Builds an import graph from a few sources held as strings and checks which modules are reported
 * as wrongly waiting or wrongly silent.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { importGraph } from './importGraph.ts';
import { falselyWaiting } from './unreached.ts';

test('a module is used by the app or says what it waits for, and never both', () => {
  // Both page.ts and bell.ts are imported for their types alone. That is enough for page.ts, which
  // holds nothing but an interface, but not for bell.ts, whose class exists at run time and is
  // never loaded. An import from a test, as of forgotten.ts, leads there from no entry.
  const sources = new Map([
    ['scripts/ambrovex.mjs', "await begin('src/main/start.mjs');"],
    [
      'src/main/start.mjs',
      "import './run.ts';\nimport type { Page } from './page.ts';\nimport type { Bell } from './bell.ts';",
    ],
    ['src/main/run.ts', '// Waits for nothing any more.\n\nexport const run = 1;'],
    ['src/main/page.ts', 'export interface Page {}'],
    ['src/main/bell.ts', 'export class Bell {}'],
    ['src/main/phone.ts', '// Waits for the phone.\n\nexport const phone = 1;'],
    ['src/main/phone.css', '/* Waits for the phone. */\n'],
    ['src/main/forgotten.ts', '// Rings a bell.\n\nexport const ring = 1;'],
    ['src/main/forgotten.test.ts', "import './forgotten.ts';"],
  ]);
  const found = falselyWaiting(importGraph(sources), (file) => sources.get(file) ?? '');
  assert.deepEqual(found, [
    'src/main/run.ts says that it waits, but the app uses it: take away its first line.',
    'src/main/bell.ts is reached by nothing that people start: delete it, or begin it with "// Waits for …." and say what will use it.',
    'src/main/forgotten.ts is reached by nothing that people start: delete it, or begin it with "// Waits for …." and say what will use it.',
  ]);
});
