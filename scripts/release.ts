// Makes a release of the app, and publishes it as files that a server hands out.
//
//   npm run release -- build SETTINGS VERSION BUILDS
//       makes the Linux package for this computer's architecture in the folder BUILDS.
//   npm run release -- publish SETTINGS VERSION BUILDS CHANNEL SITE
//       publishes all that BUILDS holds of the version on the channel "stable" or "alpha", into the folder SITE. The Mac's
//       archive and disk image must be there, and the Windows installer can.
//
// SETTINGS is a JSON file. "releases" says where the builds read and fetch their updates ("feedUrl", "downloadBase",
// "releasesUrl"), "signingKey" names the file of an Ed25519 key as PEM, and whatever else stands there goes into the
// app's manifest.

import { execFileSync } from 'node:child_process';
import { createPublicKey } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { updateChannelSchema } from '../src/shared/records/updateChannel.ts';
import { buildDebPackage } from './release/debPackage.ts';
import { publishRelease } from './release/publishRelease.ts';

const ROOT = resolve(import.meta.dirname, '..');
const [command, settingsFile = '', version = '', builds = '', channel, site = ''] = process.argv.slice(2);
const { signingKey, releases, ...manifest } = JSON.parse(readFileSync(settingsFile, 'utf8'));
const git = (...words: string[]) => execFileSync('git', words, { cwd: ROOT, encoding: 'utf8' }).trim();
const commit = git('rev-parse', 'HEAD');

if (command === 'build') {
  const key = readFileSync(resolve(dirname(settingsFile), signingKey), 'utf8');
  const publicKey = String(createPublicKey(key).export({ type: 'spki', format: 'pem' }));
  mkdirSync(builds, { recursive: true });
  const build = { ...manifest, version, commit, releases: { ...releases, key: publicKey } };
  console.log(await buildDebPackage(resolve(builds), build, key));
} else if (command === 'publish') {
  const release = { channel: updateChannelSchema.parse(channel), version, sourceCommit: commit };
  for (const name of publishRelease(release, builds, site, releases)) console.log(name);
} else {
  console.error('Say "build" or "publish"; the first lines of scripts/release.ts tell what follows.');
  process.exitCode = 2;
}
