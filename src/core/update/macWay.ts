// Waits for the app on a Mac.

import { compareSemver, isAlphaVersion, isStableVersion } from '../../shared/common/semver.ts';
import {
  updateAvailable,
  updateOtherChannel,
  updateStaged,
  updateUnknownInstallation,
} from '../../shared/i18n/messages.ts';
import type { UpdateChannel } from '../../shared/records/updateChannel.ts';
import type { ActiveMark, ActiveMarks } from './activeMarks.ts';
import { upToDateNotice } from './releases/feedWay.ts';
import { UpdateProblem, type UpdateReading, type UpdateWay } from './updateWay.ts';

/** Who put this copy here, as its receipt says. */
export type MacInstallation =
  { readonly kind: 'direct' | 'unknown' } | { readonly kind: 'homebrew'; readonly cask: string };

export interface MacUpdateOffer {
  readonly version: string;
  readonly releaseUrl: string;
}

/** What the main program does on a Mac. What this copy can't ever do is an `UpdateProblem` that lasts. */
export interface MacUpdateDriver {
  readonly installation: MacInstallation;
  /** The read of the feed carries the mark, where there is one. */
  check(channel: UpdateChannel, mark: ActiveMark['says'] | undefined): Promise<MacUpdateOffer | undefined>;
  download(offer: MacUpdateOffer, downloaded: (percent: number) => void, signal: AbortSignal): Promise<void>;
  /** Hands the version to the system, and ends the app for it. Rejects with `StagedUpdateError` when only that end failed. */
  install(version: string): Promise<void>;
}

/** The system has the new version already, and the app did not end for it. */
export class StagedUpdateError extends UpdateProblem {
  constructor(cause?: unknown) {
    super(updateStaged, { cause });
  }
}

export interface MacFacts {
  readonly version: string;
  readonly releasesUrl: string;
  readonly driver: MacUpdateDriver;
  readonly marks: ActiveMarks;
}

/** A Mac's copy replaces itself, unless Homebrew owns it. */
export function macWay({ version, releasesUrl, driver, marks }: MacFacts): UpdateWay {
  /** Handed to the system: a restart is all that it lacks, and it is never fetched again. */
  let staged: string | undefined;
  const offers = new Map<string, MacUpdateOffer>();
  return {
    currentVersion: version,
    channelChoice: true,
    read: async (channel) => {
      const mark = marks.next();
      const offer = await driver.check(channel, mark?.says);
      mark?.answered();
      if (!offer) return { ...upToDateNotice(channel, version, undefined), page: releasesUrl };
      if (!belongsTo(channel, offer.version)) throw new UpdateProblem(updateOtherChannel);
      if ((compareSemver(offer.version, version) ?? 0) <= 0) {
        return { ...upToDateNotice(channel, version, offer.version), page: releasesUrl };
      }
      offers.set(offer.version, offer);
      return {
        latestVersion: offer.version,
        updateAvailable: true,
        notice: () => updateAvailable({ version: offer.version }),
        page: offer.releaseUrl,
        staged: staged === offer.version,
        ...replacedBy(driver.installation),
      };
    },
    prepare: async ({ latestVersion }, { downloaded, signal }) => {
      const offer = offers.get(latestVersion ?? '');
      if (!offer) throw new Error('Nothing was offered.');
      if (staged !== offer.version) await driver.download(offer, downloaded, signal);
      return {
        replace: async () => {
          try {
            await driver.install(offer.version);
          } catch (error) {
            if (error instanceof StagedUpdateError) staged = offer.version;
            throw error;
          }
        },
        drop: async () => {},
      };
    },
  };
}

function replacedBy(
  installation: MacInstallation,
): Pick<UpdateReading, 'install' | 'upgradeCommand' | 'problem'> {
  switch (installation.kind) {
    case 'direct':
      return { install: { asksPassword: false, restarts: true } };
    case 'homebrew':
      return { upgradeCommand: `brew update && brew upgrade --cask ${installation.cask}` };
    case 'unknown':
      return { problem: updateUnknownInstallation };
  }
}

/** The alpha channel carries stable releases too. */
function belongsTo(channel: UpdateChannel, version: string): boolean {
  return isStableVersion(version) || (channel === 'alpha' && isAlphaVersion(version));
}
