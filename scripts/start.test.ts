/*
 * Copies the sources into a temporary folder that has no built pages, starts the app there with no
 * screen to show on, and looks at which pages the start has made all the same.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { cpSync, existsSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';

const CLONE = join(import.meta.dirname, '..');

test('a first start makes the pages of its window, also on the Node.js that the project brings', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-clone-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  for (const name of ['src', 'scripts', 'resources', 'package.json', 'package-lock.json']) {
    cpSync(join(CLONE, name), join(root, name), { recursive: true });
  }
  symlinkSync(join(CLONE, 'node_modules'), join(root, 'node_modules'));
  // With neither variable set the app finds no screen and ends by itself, so spawnSync comes back.
  const { DISPLAY: _, WAYLAND_DISPLAY: __, ...env } = process.env;
  const { stderr } = spawnSync(process.execPath, ['scripts/ambrovex.mjs'], {
    cwd: root,
    env: { ...env, AMBROVEX_USER_DATA_DIR: join(root, 'data') },
    encoding: 'utf8',
  });
  assert.match(stderr, /no screen/);
  // Lists the pages that are missing, so a failure names them.
  assert.deepEqual(
    ['window/index.html', 'preload.js', 'lib.json'].filter(
      (page) => !existsSync(join(root, 'out/pages', page)),
    ),
    [],
  );
});
