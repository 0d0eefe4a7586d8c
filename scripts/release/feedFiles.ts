/*
 * Turns one release into the texts of the feed files that it adds or changes, and leaves the
 * writing to the caller. The release's record is judged first and held against the one already
 * published. Then the targets advance, and the channels that moved decide which builds and Mac
 * channel files get new texts. A refusal is a throw, so the caller gets the whole set of changes
 * or none.
 */
import { parseBuilds, type ReleaseBuilds } from '../../src/core/update/releases/builds.ts';
import { MAC_CHANNEL_FILES, macFeed, versionManifestName } from '../../src/core/update/releases/macFeed.ts';
import {
  macZipName,
  PUBLIC_RELEASE_NAMES,
  releaseAssetUrl,
} from '../../src/core/update/releases/releaseNames.ts';
import type { ReleaseSource } from '../../src/shared/records/releaseSource.ts';
import type { UpdateChannel } from '../../src/shared/records/updateChannel.ts';
import { advanceUpdateTargets } from './advanceTargets.ts';
import type { Publication, PublishedAsset } from './publication.ts';

/** The texts of the feed as it is now, by name. */
export type FeedFiles = ReadonlyMap<string, string>;

/**
 * The files that a release adds to the feed or changes there, by name. The same publication again changes none. Throws
 * before there is any text for whatever a reader could not trust.
 */
export function releaseFeedFiles(
  publication: Publication,
  current: FeedFiles,
  source: ReleaseSource,
  releaseDate: string,
): FeedFiles {
  const { version, manifest } = publication;
  judgeRecord(publication);
  const manifestName = versionManifestName(version);
  const manifestText = written(manifest);
  const published = current.get(manifestName);
  // An equal text passes, so the same release can be published again. Any difference, such as
  // another archive size, is refused.
  if (published !== undefined && published !== manifestText) {
    throw new Error(`The record of ${version} is published, and a published version's record cannot change.`);
  }
  const { targets, changed } = advanced(publication, current);
  // The release date enters only through channels that moved. Publishing again moves none, so a
  // later date alone rewrites no channel file.
  const files = new Map([
    [manifestName, manifestText],
    [PUBLIC_RELEASE_NAMES.targetsFile, written(targets)],
    [PUBLIC_RELEASE_NAMES.buildsFile, written(buildsWith(publication, changed, current, source))],
    ...changed.map(
      (channel) => [MAC_CHANNEL_FILES[channel], macFeed(manifest, source, releaseDate)] as const,
    ),
  ]);
  return new Map([...files].filter(([name, text]) => current.get(name) !== text));
}

function judgeRecord({ version, manifest, zip, windows, linux }: Publication): void {
  const installer = `Ambrovex-${version}-windows-x64-setup.exe`;
  // A release without Windows passes, since both sides are then undefined. With one, the record
  // and the file must both carry the exact installer name.
  const describes =
    manifest.version === version &&
    manifest.zip.asset === macZipName(version) &&
    zip.asset === manifest.zip.asset &&
    manifest.windows?.asset === windows?.asset &&
    (windows === undefined || windows.asset === installer);
  if (!describes) throw new Error(`The release's record does not describe ${version}.`);
  // A package for one architecture is enough to pass.
  if (Object.keys(linux).length === 0) {
    throw new Error(`The Linux builds of ${version} are missing: keep the Linux builds with the release.`);
  }
}

function advanced(publication: Publication, current: FeedFiles) {
  try {
    return advanceUpdateTargets(current.get(PUBLIC_RELEASE_NAMES.targetsFile), publication);
  } catch (cause) {
    const reason = cause instanceof Error ? cause.message : String(cause);
    // Both refusals of an older version say "newer than". Other wording in advanceUpdateTargets
    // would lose the explanation added here.
    const isBackwards = / newer than /.test(reason);
    throw new Error(isBackwards ? `${reason}: the feed never moves backwards` : reason, { cause });
  }
}

function buildsWith(
  { version, zip, windows, linux }: Publication,
  changed: readonly UpdateChannel[],
  current: FeedFiles,
  source: ReleaseSource,
): ReleaseBuilds {
  const text = current.get(PUBLIC_RELEASE_NAMES.buildsFile);
  const now = text === undefined ? { channels: {} } : parseBuilds(JSON.parse(text));
  if (!now) throw new Error(`${PUBLIC_RELEASE_NAMES.buildsFile} is invalid`);
  const build = ({ asset, sha256 }: PublishedAsset) => ({
    url: releaseAssetUrl(source, version, asset),
    sha256,
  });
  const systems = {
    // One archive holds both of the Mac's architectures.
    macos: { arm64: { zip: build(zip) }, x64: { zip: build(zip) } },
    ...(windows && { windows: { x64: { exe: build(windows) } } }),
    linux: Object.fromEntries(Object.entries(linux).map(([chip, deb]) => [chip, { deb: build(deb) }])),
  };
  // A moved channel's entry is replaced whole, and the others stay. When stable 0.1.27 comes while
  // alpha is at 0.1.28-alpha.50, alpha keeps its builds.
  const moved = Object.fromEntries(changed.map((channel) => [channel, { version, systems }]));
  return { channels: { ...now.channels, ...moved } };
}

/**
 * Published texts are compared with this exact layout: another indent would make an unchanged
 * record look changed.
 */
function written(value: unknown): string {
  return `${JSON.stringify(value, undefined, 2)}\n`;
}
