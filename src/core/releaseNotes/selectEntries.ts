/*
 * Chooses the catalog entries that a note has to tell: those of its own range, and those of the
 * ranges that earlier notes missed. One set of told ids runs through the whole selection, so a
 * later group leaves out what an earlier note or group has told.
 */
import { compareSemver } from '../../shared/common/semver.ts';
import type { ReleaseTrackingRecord } from '../../shared/records/releaseTracking.ts';
import type { ReleaseCatalog, ReleaseEntry } from './catalog.ts';

type Range = ReleaseTrackingRecord['unresolved'][number];

/** What a note lists: the newest release first, and then what earlier notes could not. */
export interface Selection {
  readonly releases: readonly { readonly version: string; readonly entries: readonly ReleaseEntry[] }[];
  readonly recovered: readonly { readonly range: Range; readonly entries: readonly ReleaseEntry[] }[];
}

export function selectEntries(
  catalog: ReleaseCatalog,
  range: Range,
  { delivered, unresolved }: { readonly delivered: readonly string[]; readonly unresolved: readonly Range[] },
): Selection {
  const told = new Set(delivered);
  // Adds to the shared set with each call, so the order of the calls decides which group gets an
  // entry.
  const take = (entries: readonly ReleaseEntry[]) => {
    const untold = entries.filter(({ id }) => !told.has(id));
    for (const { id } of untold) told.add(id);
    return untold;
  };
  // The start is left out and the end is included: from 0.1.25 to 0.1.27 gives 0.1.27 and 0.1.26.
  // A start of null sets no lower bound.
  const within = ({ from, to }: Range) =>
    catalog.releases
      .filter(({ version }) => (from === null || isNewer(version, from)) && !isNewer(version, to))
      .toSorted((one, other) => compareSemver(other.version, one.version) ?? 0);
  // `releases` has to be worked out before `recovered`, so that an entry in both stands under its
  // release.
  return {
    releases: within(range)
      .map(({ version, entries }) => ({ version, entries: take(entries) }))
      .filter(({ entries }) => entries.length > 0),
    recovered: unresolved
      .map((missed) => ({ range: missed, entries: take(within(missed).flatMap(({ entries }) => entries)) }))
      .filter(({ entries }) => entries.length > 0),
  };
}

/** In the order in which the card lists them. */
export function listedEntries({ releases, recovered }: Selection): readonly ReleaseEntry[] {
  return [...releases, ...recovered].flatMap(({ entries }) => entries);
}

/**
 * Versions that can't be compared count as not newer.
 */
export function isNewer(version: string, than: string): boolean {
  return (compareSemver(version, than) ?? 0) > 0;
}
