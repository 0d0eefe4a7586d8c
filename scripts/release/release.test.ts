/*
 * Checks the rules of releasing from end to end: how channels advance, what a published site
 * holds, which packages count as signed, and what the casks and the tap say. The publishing tests
 * work on real temporary folders, with short strings in place of archives and packages. Within a
 * test the steps build on each other, since later refusals need the state that earlier releases
 * left, so their order matters.
 */
import assert from 'node:assert/strict';
import { generateKeyPairSync } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { parseBuilds } from '../../src/core/update/releases/builds.ts';
import { parseUpdateTargets, type UpdateTargets } from '../../src/core/update/releases/updateTargets.ts';
import { isReleased, signedEnd } from '../../src/main/installed/signedPackage.ts';
import type { UpdateChannel } from '../../src/shared/records/updateChannel.ts';
import { testFolder } from '../../test/standins/testCore.ts';
import { advanceUpdateTargets } from './advanceTargets.ts';
import { renderCask, republishCasks } from './casks.ts';
import { debianVersion } from './debianVersion.ts';
import { debPackageName } from './debPackage.ts';
import { publishRelease, readFeed } from './publishRelease.ts';
import { publishTap } from './publishTap.ts';

/**
 * The download base is the start of the package's address that the second test expects.
 */
const SOURCE = {
  feedUrl: 'https://feed.example/',
  downloadBase: 'https://files.example/',
  releasesUrl: 'https://example.com',
};

test('a channel never moves back, and a published version never changes', () => {
  let current: UpdateTargets | undefined;
  const publish = (channel: UpdateChannel, version: string, sha256 = 'a'.repeat(64)) => {
    const zip = { asset: `Ambrovex-${version}-universal.zip`, sha256 };
    const text = current && JSON.stringify(current);
    const advanced = advanceUpdateTargets(text, { channel, version, zip, sourceCommit: 'c0ffee' });
    // Reached only when the advance didn't throw, so a refused version leaves the targets as they
    // were for the next step.
    current = advanced.targets;
    return advanced.notes.join(', ');
  };
  // Each step starts from the targets that the ones before it left. A string is the expected
  // notes, a pattern the expected refusal. 0.1.26-alpha.9 is refused because a prerelease sorts
  // below its own stable 0.1.26, and stable 0.1.27 leaves alpha alone because 0.1.28-alpha.50 is
  // newer.
  const steps: readonly (readonly [UpdateChannel, string, string | RegExp])[] = [
    ['stable', '0.1.25', 'stable moves to 0.1.25, alpha moves to 0.1.25'],
    ['alpha', '0.1.26-alpha.43', 'stable stays at 0.1.25, alpha moves to 0.1.26-alpha.43'],
    ['stable', '0.1.26', 'stable moves to 0.1.26, alpha moves to 0.1.26'],
    ['stable', '0.1.26', 'stable stays at 0.1.26, alpha stays at 0.1.26'],
    ['alpha', '0.1.26-alpha.9', /^stable 0\.1\.26 is newer than alpha 0\.1\.26-alpha\.9$/],
    ['alpha', '0.1.28-alpha.50', 'stable stays at 0.1.26, alpha moves to 0.1.28-alpha.50'],
    ['alpha', '0.1.28-alpha.49', /^alpha already carries 0\.1\.28-alpha\.50, newer than 0\.1\.28-alpha\.49$/],
    ['stable', '0.1.27', 'stable moves to 0.1.27, alpha keeps 0.1.28-alpha.50, newer than stable 0.1.27'],
    ['stable', '0.1.25', /^stable already carries 0\.1\.27, newer than 0\.1\.25$/],
  ];
  for (const [channel, version, said] of steps) {
    if (typeof said === 'string') assert.equal(publish(channel, version), said);
    else assert.throws(() => publish(channel, version), { message: said });
  }
  // Stable stands at 0.1.27 with a hash of all "a" by now, so the same version with another hash
  // has to be refused.
  assert.throws(() => publish('stable', '0.1.27', 'b'.repeat(64)), /bytes never change/);
  const invalid = {
    channel: 'stable',
    version: '1.0.0',
    zip: { asset: 'a', sha256: '' },
    sourceCommit: 'c',
  } as const;
  // The text "null" is valid JSON but no targets record, so it must be refused by the file's name
  // and not be taken for a feed that is yet to start.
  assert.throws(() => advanceUpdateTargets('null', invalid), /^Error: ambrovex-updates\.json is invalid$/);
});

test('a release is published whole, once, and with all of its builds', (t) => {
  const builds = testFolder(t);
  const site = testFolder(t);
  // Writes the Mac files at once and answers a function that publishes them, so a test can add or
  // change builds in between. Each file's content is its version.
  const release = (version: string, channel: UpdateChannel = 'alpha') => {
    for (const kind of ['zip', 'dmg'])
      writeFileSync(join(builds, `Ambrovex-${version}-universal.${kind}`), version);
    return () => publishRelease({ channel, version, sourceCommit: 'c0ffee' }, builds, site, SOURCE);
  };
  // No Debian package lies in the builds folder yet, and the refusal must leave the site without a
  // feed.
  const alpha = release('0.5.0-alpha.9');
  assert.throws(alpha, /keep the Linux builds/);
  assert.equal(readFeed(site).size, 0);
  const deb = debPackageName('0.5.0-alpha.9', 'x64');
  writeFileSync(join(builds, deb), 'a package');
  // The order is the one in which releaseFeedFiles lists them. There is no stable-channel file,
  // because an alpha moves only its own channel.
  const files = [
    'versions/0.5.0-alpha.9.json',
    'ambrovex-updates.json',
    'ambrovex-builds.json',
    'alpha-mac.yml',
  ];
  assert.deepEqual(alpha(), files);
  assert.deepEqual(alpha(), [], 'the same again changes nothing');

  const feed = readFeed(site);
  const read = (name: string) => JSON.parse(feed.get(name) ?? '');
  assert.equal(parseUpdateTargets(read('ambrovex-updates.json'))?.targets.alpha?.version, '0.5.0-alpha.9');
  const build = parseBuilds(read('ambrovex-builds.json'))?.channels.alpha?.systems.linux?.x64?.deb;
  // The folder keeps the version's "-" while the package name has "~" in its place: v0.5.0-alpha.9
  // holds ambrovex_0.5.0~alpha.9_amd64.deb.
  assert.equal(build?.url, `https://files.example/releases/v0.5.0-alpha.9/${encodeURI(deb)}`);
  assert.equal(readFileSync(join(site, 'releases/v0.5.0-alpha.9', deb), 'utf8'), 'a package');

  // The image grows from 13 bytes to 15, which changes the size in the record, so the published
  // record is what refuses it.
  writeFileSync(join(builds, 'Ambrovex-0.5.0-alpha.9-universal.dmg'), 'one byte larger');
  assert.throws(alpha, /cannot change/);
  // Again 13 bytes, so the record matches and only the comparison of bytes can notice the
  // difference.
  writeFileSync(join(builds, 'Ambrovex-0.5.0-alpha.9-universal.dmg'), '0.5.0-alpha.8');
  assert.throws(alpha, /dmg is published with other bytes/);
  // With a package in place the older alpha gets past the check for Linux builds and fails on its
  // version, as the feed is at alpha.9.
  writeFileSync(join(builds, debPackageName('0.5.0-alpha.8', 'x64')), 'older');
  assert.throws(release('0.5.0-alpha.8'), /never moves backwards/);
  writeFileSync(join(builds, debPackageName('0.5.0', 'x64')), 'stable');
  // It ends in .exe and is therefore taken as the installer, but its name isn't
  // Ambrovex-0.5.0-windows-x64-setup.exe.
  writeFileSync(join(builds, 'Ambrovex-setup.exe'), 'installer');
  assert.throws(release('0.5.0', 'stable'), /does not describe 0\.5\.0/);
  // None of the four refusals since the feed was read may have altered it.
  assert.deepEqual(readFeed(site), feed);
});

test('only what the holder of the key signed counts as released', () => {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519');
  const other = generateKeyPairSync('ed25519').publicKey;
  const pem = (key: typeof publicKey) => String(key.export({ type: 'spki', format: 'pem' }));
  const content = Buffer.from('a package');
  const end = signedEnd(content, String(privateKey.export({ type: 'pkcs8', format: 'pem' })));
  const file = Buffer.concat([content, end]);
  const changed = Buffer.concat([Buffer.from('A package'), end]);
  // In order: content with its signature, content whose first letter changed, content without a
  // signature, and a signature without content.
  assert.deepEqual(
    [file, changed, content, end].map((one) => isReleased(one, pem(publicKey))),
    [true, false, false, false],
  );
  // An intact file still fails under a key that didn't sign it.
  assert.equal(isReleased(file, pem(other)), false);
  assert.equal(debianVersion('0.5.0-alpha.9'), '0.5.0~alpha.9');
  assert.throws(() => debianVersion('0.5.0-beta.1'), /neither a stable nor an alpha version/);
});

test('a cask brings its own channel, and never the command that deletes saved work', (t) => {
  const artifact = {
    version: '0.1.25',
    sha256: 'a'.repeat(64),
    downloadUrl:
      'https://github.com/ambrovex-labs/homebrew-tap/releases/download/ambrovex-v0.1.25/Ambrovex-0.1.25-universal.zip',
  };
  // Without a stable there is no other cask to recommend, so the caveats must hold no install
  // command.
  const alpha = renderCask('alpha', artifact, 'Read this.', false);
  assert.match(alpha, /^cask "ambrovex@alpha" do\n/);
  // Both places where 0.1.25 stands in the address, the folder and the file name, become Ruby's
  // interpolation.
  assert.match(alpha, /\n {2}url "[^"]*\/ambrovex-v#\{version\}\/Ambrovex-#\{version\}-universal\.zip"\n/);
  // The marker is JSON inside a quoted string, hence the backslash before each quote.
  assert.match(alpha, /\\"channel\\":\\"alpha\\"/);
  // The pattern refuses a postflight block indented by two spaces, at the cask's top level. The
  // one in the else branch is indented by four and may stay.
  assert.doesNotMatch(alpha, /--zap|brew install|^ {2}postflight do/m);
  const stable = { ...artifact, releaseUrl: 'https://example.com/', sourceCommit: 'c' };
  // Both channels have a target, but only the alpha cask is handed over as published, so only that
  // one may come back.
  const targets: UpdateTargets = { schemaVersion: 1, targets: { stable, alpha: stable } };
  const again = republishCasks(targets, { alpha }, 'Read this instead.');
  assert.deepEqual([again.changed, Object.keys(again.files)], [['alpha'], ['Casks/ambrovex@alpha.rb']]);
  const text = again.files['Casks/ambrovex@alpha.rb'] ?? '';
  // Now that a stable exists, the caveats name its cask. The command brings two spaces of its own
  // to the four of the block, which makes six.
  assert.match(
    text,
    /\n {4}Read this instead\.\n\n[\s\S]*\n {6}brew install --cask ambrovex-labs\/tap\/ambrovex\n/,
  );
  // Version, hash and address are read back out of the cask's text, so rendering it again with the
  // same notice must give the same text.
  assert.equal(republishCasks(targets, { alpha: text }, 'Read this instead.').changed.length, 0);

  const tap = testFolder(t);
  const feed = new Map([
    ['ambrovex-updates.json', JSON.stringify({ schemaVersion: 1, targets: { alpha: stable } })],
  ]);
  const publish = (lastStable: string) =>
    publishTap(tap, feed, { channel: 'alpha', notice: 'Read.', lastStable });
  // The tap is empty, so the archive's last stable decides, and 0.1.24 isn't newer than the last
  // unprotected one.
  assert.throws(() => publish('0.1.24'), /a live alpha is refused/);
  assert.deepEqual(publish('0.1.25'), ['Casks/ambrovex@alpha.rb', 'ambrovex-updates.json']);
  // The tap has a targets file by now, but it names only an alpha, so the archive still decides.
  assert.throws(() => publish('0.1.24'), /a live alpha is refused/);
  assert.deepEqual(publish('0.1.25'), []);
});
