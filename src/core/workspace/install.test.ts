/*
 * Runs the installer against a shell script that stands in for pnpm and is rewritten for each
 * case, with one lock file and one folder shared by them all. The cases therefore run one after
 * another.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { installPackages } from './install.ts';

const folder = mkdtempSync(join(tmpdir(), 'ambrovex-install-'));
after(() => rmSync(folder, { recursive: true, force: true }));

/** Fails as the real one does: with progress on its output, and on the other stream the error's name and a drawing. */
const REFUSED = (name: string) =>
  `echo 'Progress: resolved 1, reused 0'; printf 'Error: ${name}\\n\\n  × installing dependencies\\n' >&2; exit 1`;

/**
 * In the long line's case, "warning" is passed over because it doesn't match the search for an
 * error. "an error " has 9 characters, and 191 more make the limit of 200 before the dots.
 */
const CASES: Readonly<Record<string, { readonly script: string; readonly expected: object }>> = {
  'all of it is on this computer': { script: 'exit 0', expected: { outcome: 'offline' } },
  'some of it is not': {
    script: `case "$*" in *--offline*) ${REFUSED('ERR_PNPM_NO_OFFLINE_META')};; esac`,
    expected: { outcome: 'online' },
  },
  'the lock file is out of date': {
    script: REFUSED('ERR_PNPM_OUTDATED_LOCKFILE'),
    expected: { outcome: 'failed', error: 'Error: ERR_PNPM_OUTDATED_LOCKFILE' },
  },
  'a long line': {
    script: `echo 'warning' >&2; echo 'an error ${'x'.repeat(300)}' >&2; exit 1`,
    expected: { outcome: 'failed', error: `an error ${'x'.repeat(191)}...` },
  },
  'it never ends': { script: 'sleep 60', expected: { outcome: 'failed', error: 'timed out' } },
};

const NO_SHELL = { env: {}, path: [] };

test('packages are installed from this computer first, and a failure is told in one line', async (t) => {
  // This has to come before the lock file is written: without one, the installer returns before it
  // starts any program.
  assert.equal((await installPackages(folder, NO_SHELL, '/bin/false')).outcome, 'skipped');
  writeFileSync(join(folder, 'pnpm-lock.yaml'), '');
  for (const [name, { script, expected }] of Object.entries(CASES)) {
    await t.test(name, async () => {
      const pnpm = join(folder, 'pnpm');
      // Other arguments end with code 9, so each case also checks how pnpm is called.
      writeFileSync(
        pnpm,
        `#!/bin/sh\ncase "$*" in 'install --frozen-lockfile'*) ;; *) exit 9;; esac\n${script}\n`,
      );
      chmodSync(pnpm, 0o755);
      // The limit holds for each attempt, so the endless script is stopped twice, after 300 ms
      // each.
      const { ms, ...result } = await installPackages(
        folder,
        NO_SHELL,
        pnpm,
        name === 'it never ends' ? 300 : 60_000,
      );
      assert.deepEqual(result, expected);
    });
  }
  const missing = await installPackages(folder, NO_SHELL, join(folder, 'no-pnpm'));
  assert(missing.outcome === 'failed' && missing.error.endsWith('ENOENT'));
});
