/*
 * Runs ConnectionFile on real paths that block, never end or don't exist, and then on a proper
 * file behind a link. The settings and the connections are replaced by a variable and a list of
 * steps.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { ConnectionFile } from './connectionFile.ts';

test('a file that never ends is no connection file, and is read before it is kept as the choice', (t) => {
  const folder = testFolder(t);
  const path = (name: string) => join(folder, name);
  const steps: string[] = [];
  let chosen: string | null = null;
  const file = new ConnectionFile({
    chosen: () => chosen,
    choose: (next) => {
      chosen = next;
    },
    apply: () => steps.push('applied'),
  });
  // Opening a pipe that has no writer normally blocks, and /dev/zero yields bytes without end, so
  // a plain read would hang here.
  execFileSync('mkfifo', [path('pipe')]);
  symlinkSync('/dev/zero', path('zero'));
  for (const name of ['pipe', 'zero', 'gone']) {
    assert.deepEqual(file.choose(path(name)), { path: path(name), isUnreadable: true, connections: [] });
  }
  // The path is still kept as the choice; it is the connections that are left as they were.
  assert.deepEqual(steps, [], 'what can not be read changes nothing');
  writeFileSync(path('own.json'), JSON.stringify({ providers: {} }));
  symlinkSync(path('own.json'), path('link.json'));
  assert.equal(file.choose(path('link.json')).isUnreadable, false);
  assert.deepEqual(steps, ['applied']);
});
