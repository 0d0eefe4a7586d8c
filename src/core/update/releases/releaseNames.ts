import { isAlphaVersion } from '../../../shared/common/semver.ts';
import type { ReleaseSource } from '../../../shared/records/releaseSource.ts';

const TAP = 'https://github.com/ambrovex-labs/homebrew-tap/releases';

/** The files of the feed, besides the channel files and the manifests. */
export const PUBLIC_RELEASE_NAMES = {
  targetsFile: 'ambrovex-updates.json',
  buildsFile: 'ambrovex-builds.json',
} as const;

/** The tag of a release. A stable one that the alpha channel carries keeps its stable tag. */
export function publicTagFor(version: string): string {
  return isAlphaVersion(version) ? `ambrovex-alpha-v${version}` : `ambrovex-v${version}`;
}

export function macZipName(version: string): string {
  return `Ambrovex-${version}-universal.zip`;
}

/** The address of a release's file at the tap. */
export function buildDownloadUrl(version: string, asset: string): string {
  return `${TAP}/download/${publicTagFor(version)}/${asset}`;
}

/** The page of a release at the tap. */
export function tapReleaseUrl(version: string): string {
  return `${TAP}/tag/${publicTagFor(version)}`;
}

/** The address of a release's file below the build's own download address. */
export function releaseAssetUrl({ downloadBase }: ReleaseSource, version: string, asset: string): string {
  return new URL(`releases/v${version}/${asset}`, folderUrl(downloadBase)).href;
}

/** The address of a file of the feed. */
export function feedFileUrl({ feedUrl }: Pick<ReleaseSource, 'feedUrl'>, name: string): string {
  return new URL(name, folderUrl(feedUrl)).href;
}

function folderUrl(address: string): string {
  return address.endsWith('/') ? address : `${address}/`;
}
