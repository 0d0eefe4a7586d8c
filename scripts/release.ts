// Makes a release of the app, and publishes it as files that a server hands out.
//
//   npm run release -- build SETTINGS VERSION BUILDS
//       makes the Linux package for this computer's architecture in the folder BUILDS.
//   npm run release -- publish SETTINGS VERSION BUILDS CHANNEL SITE
//       publishes all that BUILDS holds of the version on the channel "stable" or "alpha", into the folder SITE. The Mac's
//       archive and disk image must be there, and the Windows installer can.
//   npm run release -- tap SETTINGS CHANNEL SITE TAP
//       brings a checkout of the Homebrew tap up to what SITE offers.
//
// SETTINGS is a JSON file with these fields; whatever else stands there goes into the app's manifest.
//
//   releases     where builds read and fetch their updates: "feedUrl", "downloadBase" and "releasesUrl"
//   signingKey   the file of an Ed25519 key as PEM
//   notice       a paragraph for Homebrew's users
//   lastStable   the last stable version of the archive, for a tap that names none
//   trial        true for a build that nobody else gets, which may hold what isn't committed

import { execFileSync } from 'node:child_process';
import { createPublicKey } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { updateChannelSchema } from '../src/shared/records/updateChannel.ts';
import { buildDebPackage } from './release/debPackage.ts';
import { publishRelease, readFeed } from './release/publishRelease.ts';
import { publishTap } from './release/publishTap.ts';

const ROOT = resolve(import.meta.dirname, '..');
const [command, settingsFile = '', ...words] = process.argv.slice(2);
if (command === 'build') {
  const [version = '', builds = ''] = words;
  const { signingKey, releases, notice: _, lastStable: __, trial, ...manifest } = settings();
  const key = readFileSync(resolve(dirname(settingsFile), signingKey), 'utf8');
  const publicKey = String(createPublicKey(key).export({ type: 'spki', format: 'pem' }));
  mkdirSync(builds, { recursive: true });
  const build = { ...manifest, version, releases: { ...releases, key: publicKey } };
  const commit = trial ? {} : { commit: committed() };
  console.log(await buildDebPackage(resolve(builds), { ...build, ...commit }, key));
} else if (command === 'publish') {
  const [version = '', builds = '', channel, site = ''] = words;
  const { releases, trial } = settings();
  const sourceCommit = trial ? git('rev-parse', 'HEAD') : committed();
  const release = { channel: updateChannelSchema.parse(channel), version, sourceCommit };
  for (const name of publishRelease(release, builds, site, releases)) console.log(name);
} else if (command === 'tap') {
  const [channel, site = '', tap = ''] = words;
  const { notice = '', lastStable } = settings();
  const release = { channel: updateChannelSchema.parse(channel), notice, lastStable };
  for (const name of publishTap(tap, readFeed(site), release)) console.log(name);
} else {
  console.error('Say "build", "publish" or "tap"; the first lines of scripts/release.ts tell what follows.');
  process.exitCode = 2;
}

function settings() {
  return JSON.parse(readFileSync(settingsFile, 'utf8'));
}

/** The commit that a release is made of: it names it, so nothing else may be in it. */
function committed(): string {
  if (git('status', '--porcelain'))
    throw new Error('Commit first: a release names the commit that it is made of.');
  return git('rev-parse', 'HEAD');
}

function git(...args: readonly string[]): string {
  return execFileSync('git', args, { cwd: ROOT, encoding: 'utf8' }).trim();
}
