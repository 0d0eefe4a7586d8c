import assert from 'node:assert/strict';
import {
  chmodSync,
  chownSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { removeAll } from './removeWhole.ts';

const NOBODY = 65_534;

test('a folder goes whole, read-only folders included, and a link is not followed', async () => {
  const above = mkdtempSync(join(tmpdir(), 'ambrovex-remove-'));
  const root = join(above, 'root');
  const outside = mkdtempSync(join(tmpdir(), 'ambrovex-outside-'));
  writeFileSync(join(outside, 'kept'), '');
  const locked = join(root, 'build', 'locked');
  mkdirSync(locked, { recursive: true });
  writeFileSync(join(locked, 'file'), '', { mode: 0o400 });
  symlinkSync(outside, join(root, 'link'));
  chmodSync(locked, 0o555);
  // Root may delete from any folder, so a test that runs as root gives up that right meanwhile.
  const asRoot = process.getuid?.() === 0;
  if (asRoot) {
    for (const path of [above, root, join(root, 'build'), locked]) chownSync(path, NOBODY, NOBODY);
    process.seteuid?.(NOBODY);
  }
  try {
    assert.equal(await removeAll(root), true);
  } finally {
    if (asRoot) process.seteuid?.(0);
  }
  assert(!existsSync(root));
  assert(existsSync(join(outside, 'kept')));
  assert.equal(await removeAll(root), true, 'what is not there counts as gone');
  for (const path of [above, outside]) assert.equal(await removeAll(path), true);
});
