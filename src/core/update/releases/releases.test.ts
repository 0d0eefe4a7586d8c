/*
 * Checks three parts of the release feed without a network: the remembered channel, the targets
 * file and the snapshot pointer. The channel test works on real files in a temporary folder, and
 * its steps build on each other through one marker file. The other two build a valid value with
 * the production code, send it through JSON and the parser, and then spoil one part at a time.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { readUpdateChannelMarker, resolveUpdateChannel, saveUpdateChannel } from '../channelMarker.ts';
import { feedPointerTo, parseFeedPointer } from './feedSnapshot.ts';
import { buildDownloadUrl } from './releaseNames.ts';
import { buildUpdateTarget, parseUpdateTargets } from './updateTargets.ts';

test('an installation follows the channel that its folder remembers, or else the one that its version implies', (t) => {
  const folder = testFolder(t);
  const marker = join(folder, 'update-channel.json');
  const follows = (version: string) => resolveUpdateChannel(folder, version);
  // With no marker written yet, the version alone decides.
  assert.deepEqual([follows('0.5.0-alpha.9'), follows('0.5.0')], ['alpha', 'stable']);

  // Keys beyond the two that matter do not spoil a marker. Here it outweighs the stable version,
  // and the next save drops the extra keys.
  writeFileSync(
    marker,
    '{"schemaVersion":1,"channel":"alpha","version":"0.4.1","cameThroughOldCask":true}\n',
  );
  assert.equal(follows('0.5.0'), 'alpha');
  saveUpdateChannel(folder, 'stable');
  assert.equal(readFileSync(marker, 'utf8'), '{"schemaVersion":1,"channel":"stable"}\n');
  assert.equal(follows('0.5.0-alpha.9'), 'stable');

  // A folder in the place of the temporary file makes the save fail, and the channel saved before
  // must survive that.
  mkdirSync(`${marker}.tmp`);
  assert.throws(() => saveUpdateChannel(folder, 'alpha'));
  assert.equal(readUpdateChannelMarker(folder), 'stable');
  for (const text of ['not json', 'null', '{"schemaVersion":2,"channel":"alpha"}', '{"schemaVersion":1}']) {
    rmSync(marker);
    writeFileSync(marker, text);
    assert.equal(readUpdateChannelMarker(folder), undefined, text);
  }
});

test('a targets file is followed whole, and only to the tap', () => {
  const facts = { sha256: 'a'.repeat(64), sourceCommit: 'b'.repeat(40) };
  const stable = buildUpdateTarget('0.1.25', 'Ambrovex-0.1.25-universal.zip', facts);
  const alpha = buildUpdateTarget('0.1.26-alpha.3', 'Ambrovex-0.1.26-alpha.3-universal.zip', facts);
  assert.match(stable.releaseUrl, /\/tag\/ambrovex-v0\.1\.25$/);
  assert.match(alpha.downloadUrl, /\/download\/ambrovex-alpha-v0\.1\.26-alpha\.3\/Ambrovex-/);
  const file = { schemaVersion: 1, targets: { stable, alpha } };
  assert.deepEqual(parseUpdateTargets(JSON.parse(JSON.stringify(file))), file);

  const elsewhere = { ...stable, downloadUrl: stable.downloadUrl.replace('github.com', 'github.example') };
  // The rebuilt address equals this one, so only the pattern for the asset's name, which allows no
  // slash, refuses it.
  const climbing = { ...stable, downloadUrl: buildDownloadUrl('0.1.25', '../../other/file.zip') };
  for (const refused of [
    null,
    'not json',
    { schemaVersion: 2 },
    { ...file, targets: { stable, beta: alpha } },
    { ...file, targets: { stable: elsewhere, alpha } },
    { ...file, targets: { stable: climbing } },
    { ...file, targets: { stable: { ...stable, version: '0.1.24' } } },
  ]) {
    assert.equal(parseUpdateTargets(refused), undefined, JSON.stringify(refused));
  }
});

test('a pointer names one snapshot by all that its files say', () => {
  const files = new Map([
    ['versions/0.1.25.json', '{}'],
    ['ambrovex-updates.json', '{"schemaVersion":1}'],
  ]);
  const pointer = feedPointerTo(files);
  assert.deepEqual(pointer.files, ['ambrovex-updates.json', 'versions/0.1.25.json']);
  // Names are sorted before hashing, so the order of insertion does not count.
  assert.deepEqual(feedPointerTo(new Map([...files].reverse())), pointer);
  // The later entry replaces the value under the same name, so the names stay equal and only the
  // content changes the prefix.
  assert.notEqual(feedPointerTo(new Map([...files, ['versions/0.1.25.json', '[]']])).prefix, pointer.prefix);
  assert.deepEqual(parseFeedPointer(JSON.stringify(pointer)), pointer);
  for (const wrong of [
    { prefix: '../' },
    { files: ['..'] },
    { files: ['../secret'] },
    { files: ['a.json', 'a.json'] },
  ]) {
    assert.throws(() => parseFeedPointer(JSON.stringify({ ...pointer, ...wrong })), /Invalid current feed/);
  }
});
