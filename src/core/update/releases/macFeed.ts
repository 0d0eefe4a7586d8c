import { z } from 'zod';
import type { ReleaseSource } from '../../../shared/records/releaseSource.ts';
import type { UpdateChannel } from '../../../shared/records/updateChannel.ts';
import { feedFileUrl, macZipName, releaseAssetUrl } from './releaseNames.ts';

/** What a release consists of. Once published it never changes. */
export const versionManifestSchema = z.object({
  version: z.string(),
  zip: z.object({ asset: z.string(), size: z.int().positive(), sha512: z.base64() }),
  dmg: z.object({ size: z.int().positive() }),
  /** Absent where the release has none. */
  windows: z.object({ asset: z.string() }).optional(),
});
export type VersionManifest = z.infer<typeof versionManifestSchema>;

/** The names that the Mac's updater library gives the channels' files. */
export const MAC_CHANNEL_FILES = {
  stable: 'latest-mac.yml',
  alpha: 'alpha-mac.yml',
} as const satisfies Record<UpdateChannel, string>;

export function versionManifestName(version: string): string {
  return `versions/${version}.json`;
}

// Waits for the app on a Mac.
export function versionManifestUrl(feedUrl: string, version: string): string {
  return feedFileUrl({ feedUrl }, versionManifestName(version));
}

/** What the Mac's updater library reads of a release. */
export function versionFeed({ version, zip }: VersionManifest, source: ReleaseSource, releaseDate: string) {
  const url = releaseAssetUrl(source, version, macZipName(version));
  return {
    version,
    files: [{ url, sha512: zip.sha512, size: zip.size }],
    path: url,
    sha512: zip.sha512,
    releaseDate,
  };
}

/** The text of a channel's file. Its reader takes YAML, which JSON is. */
export function macFeed(...release: Parameters<typeof versionFeed>): string {
  return `${JSON.stringify(versionFeed(...release), null, 2)}\n`;
}
