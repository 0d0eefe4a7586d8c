/*
 * Checks that sign-ins are kept on disk and matched by site. A second store opened on the same
 * folder shows what was really written, not what the first still holds in memory.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { sameSignInSite, WebSignIns } from './webSignIns.ts';

test('a kept sign-in lasts until it is removed, and then leaves no file', (t) => {
  t.mock.method(console, 'error', () => {});
  const folder = mkdtempSync(join(tmpdir(), 'sign-ins-'));
  // The fixed clock makes both savedAt and failedAt 5 below.
  const signIns = new WebSignIns(folder, () => 5);
  const { id } = signIns.record('shop.example', false, ['login.example']);
  signIns.record('localhost:5173', true, []);
  assert.equal(signIns.setRule('shop.example', 'another', true), false);
  assert(signIns.setRule('shop.example', id, true));
  signIns.markFailed('shop.example');
  const kept = { site: 'shop.example', id, savedAt: 5, automatic: true, via: ['login.example'], failedAt: 5 };
  // A half-written file must not keep the other records from being read.
  writeFileSync(join(folder, 'torn.json'), '{"site":');
  assert.deepEqual(new WebSignIns(folder).get('shop.example'), kept);
  // No permission for group or others: 0o600 & 0o077 is 0, while 0o644 would leave 0o044. The torn
  // file is exempt, as the test wrote it itself.
  assert(
    readdirSync(folder).every(
      (name) => (statSync(join(folder, name)).mode & 0o077) === 0 || name === 'torn.json',
    ),
  );
  assert.equal(signIns.record('shop.example', false, []).failedAt, undefined);
  signIns.remove('shop.example');
  assert.equal(new WebSignIns(folder).get('shop.example'), undefined);
  assert.equal(signIns.covering('localhost:4000')?.site, 'localhost:5173');
  // What remains is the localhost record and the torn file.
  assert.equal(readdirSync(folder).length, 2);
  signIns.removeAll();
  assert.deepEqual(new WebSignIns(folder).records(), []);
});

test('a sign-in serves its site and the names under it, and no lookalike', () => {
  // Ports don't count and either name may be the wider one, but a shared ending needs a dot before
  // it, and siblings don't match.
  const cases = [
    ['example.com', 'shop.example.com:8443', true],
    ['shop.example.com', 'example.com', true],
    ['localhost:5173', 'localhost:4000', true],
    ['example.com', 'badexample.com', false],
    ['a.example.com', 'b.example.com', false],
    ['example.com', 'example.org', false],
    ['', 'example.com', false],
  ] as const;
  for (const [one, other, same] of cases) assert.equal(sameSignInSite(one, other), same, `${one} ${other}`);
});
