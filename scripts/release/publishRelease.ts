// Publishes a release into a folder that a server hands out: its files below "releases", a snapshot of the feed, and last
// the pointer to that, so that a reader finds the whole feed before or the whole one after.

import { createHash } from 'node:crypto';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import {
  FEED_POINTER,
  feedPointerTo,
  parseFeedPointer,
} from '../../src/core/update/releases/feedSnapshot.ts';
import { macZipName } from '../../src/core/update/releases/releaseNames.ts';
import type { ReleaseSource } from '../../src/shared/records/releaseSource.ts';
import type { UpdateChannel } from '../../src/shared/records/updateChannel.ts';
import { debPackageName } from './debPackage.ts';
import { type FeedFiles, releaseFeedFiles } from './feedFiles.ts';
import type { Publication, PublishedAsset } from './publication.ts';

/**
 * What the caller has to say of a release. Hashes, sizes and the systems it supports are read from
 * the builds folder instead.
 */
export interface PublishedRelease {
  readonly channel: UpdateChannel;
  readonly version: string;
  readonly sourceCommit: string;
}

/** `builds` holds the release's files under their published names. Answers the names of the feed's files that changed. */
export function publishRelease(
  release: PublishedRelease,
  builds: string,
  site: string,
  source: ReleaseSource,
): readonly string[] {
  const publication = publicationOf(release, builds);
  const current = readFeed(site);
  // A release that the feed refuses throws here, before its folder is made or a file is copied.
  const changed = releaseFeedFiles(publication, current, source, new Date().toISOString());
  const { zip, windows, linux } = publication;
  const folder = join(site, 'releases', `v${release.version}`);
  mkdirSync(folder, { recursive: true });
  const published = [zip, ...(windows ? [windows] : []), ...Object.values(linux)].map(({ asset }) => asset);
  // The publication lists no disk image, as the record holds only its size, so it is added here to
  // be compared and copied with the rest.
  const assets = [...published, macImageName(release.version)];
  const bytesIn = (place: string, asset: string) => readFileSync(join(place, asset));
  const isThere = (asset: string) => existsSync(join(folder, asset));
  // All files are compared before the first is copied, so a conflict in the last one leaves no new
  // files behind. A file that isn't there yet is no conflict, which lets a run that broke off be
  // repeated.
  const other = assets.find(
    (asset) => isThere(asset) && !bytesIn(folder, asset).equals(bytesIn(builds, asset)),
  );
  if (other) {
    throw new Error(`${other} is published with other bytes, and a published version's bytes never change.`);
  }
  // A copy that is cut off would count as published.
  for (const asset of assets) {
    if (isThere(asset)) continue;
    copyFileSync(join(builds, asset), join(folder, `${asset}.part`));
    renameSync(join(folder, `${asset}.part`), join(folder, asset));
  }
  // The feed follows the files that it links to, so readers don't find a link before its download.
  // Unchanged files go into the snapshot too, because readFeed sees only what the pointer lists.
  if (changed.size > 0) writeFeed(site, new Map([...current, ...changed]));
  return [...changed.keys()];
}

function publicationOf({ channel, version, sourceCommit }: PublishedRelease, builds: string): Publication {
  // Targets and builds carry this SHA-256 in hex, while the manifest below holds the archive's
  // SHA-512 in base64.
  const published = (asset: string): PublishedAsset => ({
    asset,
    sha256: digest('sha256', 'hex', readFileSync(join(builds, asset))),
  });
  const zip = macZipName(version);
  const archive = readFileSync(join(builds, zip));
  // Found by its ending alone, so an installer with a wrong name reaches judgeRecord and stops the
  // release, where an exact search would quietly leave Windows out.
  const installer = readdirSync(builds).find((name) => name.endsWith('.exe'));
  // An architecture without a package is left out. If both are, the empty record goes on to
  // judgeRecord, which refuses it.
  const linux = ['x64', 'arm64'].flatMap((chip) => {
    const asset = debPackageName(version, chip);
    return existsSync(join(builds, asset)) ? [[chip, published(asset)] as const] : [];
  });
  return {
    ...{ channel, version, sourceCommit, zip: published(zip), linux: Object.fromEntries(linux) },
    ...(installer && { windows: published(installer) }),
    manifest: {
      version,
      zip: { asset: zip, size: archive.length, sha512: digest('sha512', 'base64', archive) },
      dmg: { size: statSync(join(builds, macImageName(version))).size },
      ...(installer && { windows: { asset: installer } }),
    },
  };
}

function macImageName(version: string): string {
  return `Ambrovex-${version}-universal.dmg`;
}

function digest(kind: 'sha256' | 'sha512', as: 'hex' | 'base64', content: Buffer): string {
  return createHash(kind).update(content).digest(as);
}

/** The feed that readers find now. */
export function readFeed(site: string): FeedFiles {
  const pointer = join(site, FEED_POINTER);
  // Before the first release there is no pointer, and the empty map lets that release start the
  // feed.
  if (!existsSync(pointer)) return new Map();
  const { prefix, files } = parseFeedPointer(readFileSync(pointer, 'utf8'));
  return new Map(files.map((name) => [name, readFileSync(join(site, prefix, name), 'utf8')]));
}

function writeFeed(site: string, files: FeedFiles): void {
  const pointer = feedPointerTo(files);
  for (const [name, text] of files) {
    const path = join(site, pointer.prefix, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text);
    // Read back while the old pointer still stands: a failure here stops the run, and readers keep
    // the former feed.
    if (readFileSync(path, 'utf8') !== text) throw new Error(`${name} was not written whole.`);
  }
  const place = join(site, FEED_POINTER);
  mkdirSync(dirname(place), { recursive: true });
  // The temporary file lies in the pointer's own folder, so the rename stays within one file
  // system and readers don't meet a half-written pointer.
  writeFileSync(`${place}.tmp`, `${JSON.stringify(pointer)}\n`);
  renameSync(`${place}.tmp`, place);
}
