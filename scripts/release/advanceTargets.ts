/*
 * Works out which version each update channel offers once a release is published, and writes
 * nothing itself. The current file's text is parsed, the release becomes a target, and the rules
 * of its channel decide whether that target replaces the old one. A channel that stays put keeps
 * its very object, because the last step finds the changes by comparing identities. Every conflict
 * throws before a result exists, so a caller never gets half an advance.
 */
import { PUBLIC_RELEASE_NAMES } from '../../src/core/update/releases/releaseNames.ts';
import {
  buildUpdateTarget,
  parseUpdateTargets,
  type UpdateTarget,
  type UpdateTargets,
} from '../../src/core/update/releases/updateTargets.ts';
import { compareSemver } from '../../src/shared/common/semver.ts';
import type { UpdateChannel } from '../../src/shared/records/updateChannel.ts';
import type { Publication } from './publication.ts';

export interface AdvancedTargets {
  readonly targets: UpdateTargets;
  /**
   * Stable comes before alpha; empty when the same release is published again.
   */
  readonly changed: readonly UpdateChannel[];
  /** One line for each channel. */
  readonly notes: readonly string[];
}

/**
 * Moves the channels on to a release; a stable one also takes an older alpha along. Throws for whatever would lead a
 * channel back, or give a published version other bytes.
 */
export function advanceUpdateTargets(
  current: string | undefined,
  { channel, version, zip, sourceCommit }: Pick<Publication, 'channel' | 'version' | 'zip' | 'sourceCommit'>,
): AdvancedTargets {
  const targets = readTargets(current);
  const { stable, alpha } = targets.targets;
  const next = buildUpdateTarget(version, zip.asset, { sha256: zip.sha256, sourceCommit });
  // True when the channel's target is newer than the release: 1.3.0 against a release 1.2.0. A
  // comparison without a result counts as equal.
  const isOlder = (than: UpdateTarget | undefined): than is UpdateTarget =>
    than !== undefined && (compareSemver(than.version, version) ?? 0) > 0;

  // An alpha may equal stable's version but not fall below it.
  if (channel === 'alpha') {
    if (isOlder(stable)) throw new Error(`stable ${stable.version} is newer than alpha ${version}`);
    if (isOlder(alpha)) throw new Error(`alpha already carries ${alpha.version}, newer than ${version}`);
    return advanced(targets, { stable, alpha: sameOr(alpha, next, 'alpha') });
  }
  if (isOlder(stable)) throw new Error(`stable already carries ${stable.version}, newer than ${version}`);
  // With stable moving to 1.4.0, an alpha at 1.5.0 stays, while one at 1.3.0, or none yet, takes
  // 1.4.0 too.
  const moved = sameOr(stable, next, 'stable');
  return isOlder(alpha)
    ? advanced(
        targets,
        { stable: moved, alpha },
        `alpha keeps ${alpha.version}, newer than stable ${version}`,
      )
    : advanced(targets, { stable: moved, alpha: sameOr(alpha, next, 'alpha') });
}

/**
 * No text means that nothing was published yet. Text that can't be read throws instead of counting
 * as empty, which would drop the channels it held.
 */
function readTargets(current: string | undefined): UpdateTargets {
  if (current === undefined) return { schemaVersion: 1, targets: {} };
  let parsed: UpdateTargets | undefined;
  try {
    parsed = parseUpdateTargets(JSON.parse(current));
  } catch {
    parsed = undefined;
  }
  if (!parsed) throw new Error(`${PUBLIC_RELEASE_NAMES.targetsFile} is invalid`);
  return parsed;
}

/** The target itself where the channel has this version already, which must then be the same artifact. */
function sameOr(now: UpdateTarget | undefined, next: UpdateTarget, channel: UpdateChannel): UpdateTarget {
  if (now?.version !== next.version) return next;
  const isSame =
    now.sha256 === next.sha256 &&
    now.sourceCommit === next.sourceCommit &&
    now.downloadUrl === next.downloadUrl;
  // Must answer `now`, not the equal `next`, or the channel would count as changed.
  if (isSame) return now;
  throw new Error(
    `${channel} already carries ${next.version} with a different artifact: a published version's bytes never change`,
  );
}

function advanced(
  before: UpdateTargets,
  after: { readonly [Channel in UpdateChannel]: UpdateTarget | undefined },
  alphaNote?: string,
): AdvancedTargets {
  const channels = ['stable', 'alpha'] as const;
  const changed = channels.filter((channel) => after[channel] !== before.targets[channel]);
  const notes = channels.flatMap((channel) => {
    const target = after[channel];
    if (!target) return [];
    if (channel === 'alpha' && alphaNote) return [alphaNote];
    return [`${channel} ${changed.includes(channel) ? 'moves to' : 'stays at'} ${target.version}`];
  });
  const { stable, alpha } = after;
  // A channel without a target is left out, not set to undefined.
  const targets = { ...(stable && { stable }), ...(alpha && { alpha }) };
  return { targets: changed.length > 0 ? { schemaVersion: 1, targets } : before, changed, notes };
}
