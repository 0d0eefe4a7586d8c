import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { FoundRight, fileStates } from './foundRight.ts';

test('only what was written to, came or went since a check found it right is checked again', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-check-'));
  t.after(() => rmSync(root, { recursive: true }));
  const write = (file: string, text: string) => writeFileSync(join(root, file), text);
  for (const folder of ['src/core', 'out', 'node_modules'])
    mkdirSync(join(root, folder), { recursive: true });
  for (const file of ['package.json', 'src/core/a.ts', 'src/core/b.ts', 'src/core/c.ts']) write(file, 'one');
  const look = () => new FoundRight(join(root, 'out/check/tool.json'), fileStates(root));
  assert.equal(look().changed().length, 4);

  look().keep();
  assert.deepEqual(look().changed(), []);

  const before = look();
  // As long as before, and said to be as old.
  write('src/core/a.ts', 'two');
  utimesSync(join(root, 'src/core/a.ts'), 1, 1);
  rmSync(join(root, 'src/core/b.ts'));
  write('src/core/d.ts', 'one');
  write('node_modules/.package-lock.json', '{}');
  const changed = ['node_modules/.package-lock.json', 'src/core/a.ts', 'src/core/b.ts', 'src/core/d.ts'];
  assert.deepEqual(look().changed().toSorted(), changed);

  // Whatever is written to while a check runs wasn't found right by it.
  before.keep();
  assert.deepEqual(look().changed().toSorted(), changed);
  write('out/check/tool.json', '{"src/core/a.ts":');
  assert.equal(look().changed().length, 5);
});
