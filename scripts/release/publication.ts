import type { VersionManifest } from '../../src/core/update/releases/macFeed.ts';
import type { UpdateChannel } from '../../src/shared/records/updateChannel.ts';

export interface PublishedAsset {
  readonly asset: string;
  readonly sha256: string;
}

/** What one release hands to those who write the feed. */
export interface Publication {
  readonly channel: UpdateChannel;
  readonly version: string;
  readonly sourceCommit: string;
  readonly manifest: VersionManifest;
  /** The Mac archive. */
  readonly zip: PublishedAsset;
  readonly windows?: PublishedAsset | undefined;
  /** The Debian packages, by architecture. */
  readonly linux: Readonly<Record<string, PublishedAsset>>;
}
