/*
 * Minifies a small script with its map into a temporary folder, and checks that withSources leads
 * a place in the built script back to its source.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { transform } from 'esbuild';
import { withSources } from './pageSources.ts';

test('a fault in a page is told with the place in its source', async (t) => {
  const pages = mkdtempSync(join(tmpdir(), 'ambrovex-sources-'));
  t.after(() => rmSync(pages, { recursive: true }));
  const sourcefile = '../../../src/renderer/src/card.ts';
  const { code, map } = await transform('const card = null;\n\n  card.open();', {
    minify: true,
    sourcemap: 'external',
    sourcefile,
  });
  mkdirSync(join(pages, 'window'));
  writeFileSync(join(pages, 'window/main.js.map'), map);
  // indexOf counts from 0 and stack columns from 1; the other 1 steps over the dot, onto "open".
  const fault = (script: string) =>
    `TypeError\n    at o (https://window.invalid/${script}:1:${code.indexOf('.open') + 2})`;
  assert.match(withSources(fault('main.js'), pages), /at o \(src\/renderer\/src\/card\.ts:3:\d+\)$/);
  // Without a map the words stay as they were.
  assert.equal(withSources(fault('gone.js'), pages), fault('gone.js'));
});
