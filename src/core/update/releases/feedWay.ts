import { compareSemver } from '../../../shared/common/semver.ts';
import {
  updateAlpha,
  updateAvailable,
  updateLatest,
  updateNoDowngrade,
  updateNoFeed,
  updateStable,
} from '../../../shared/i18n/messages.ts';
import type { ReleaseSource } from '../../../shared/records/releaseSource.ts';
import type { UpdateChannel } from '../../../shared/records/updateChannel.ts';
import type { UpdateReading, UpdateWay } from '../updateWay.ts';
import { readUpdateTarget } from './readFeed.ts';

/** Reads which release the feed offers, and installs nothing: what can install builds on this. */
export function feedWay(version: string, source: ReleaseSource): UpdateWay {
  return {
    currentVersion: version,
    channelChoice: true,
    read: (channel) => readOffer(version, source, channel),
  };
}

/** A copy that was built without an address to ask. */
export function wayWithoutFeed(version: string): UpdateWay {
  return {
    currentVersion: version,
    channelChoice: false,
    read: async () => ({ latestVersion: null, updateAvailable: false, problem: updateNoFeed }),
  };
}

async function readOffer(
  version: string,
  source: ReleaseSource,
  channel: UpdateChannel,
): Promise<UpdateReading> {
  const target = await readUpdateTarget(source, channel);
  if (!target || (compareSemver(target.version, version) ?? 0) <= 0) {
    return { ...upToDateNotice(channel, version, target?.version), page: source.releasesUrl };
  }
  return {
    latestVersion: target.version,
    updateAvailable: true,
    notice: () => updateAvailable({ version: target.version }),
    page: target.releaseUrl,
  };
}

/** Nothing newer is there. A copy that came from the other channel can be ahead of this one, and is never led back. */
export function upToDateNotice(
  channel: UpdateChannel,
  version: string,
  latest: string | undefined,
): UpdateReading {
  const name = () => (channel === 'alpha' ? updateAlpha() : updateStable());
  const isAhead = latest !== undefined && (compareSemver(version, latest) ?? 0) > 0;
  return {
    latestVersion: latest ?? null,
    updateAvailable: false,
    notice: () =>
      isAhead ? updateNoDowngrade({ channel: name(), latest, version }) : updateLatest({ channel: name() }),
  };
}
