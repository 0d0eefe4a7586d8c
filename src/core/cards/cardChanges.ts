import { unmatchedParts } from '../../shared/cardMarkup/navigationParts.ts';
import type { CardChanges } from '../../shared/cards/card.ts';
import { sameValue } from '../../shared/common/sameValue.ts';
import { partsOfBoth, type ReadVersion } from './cardVersion.ts';

/** What changed between the version that the captain looked at and the one shown; nothing when they read the same. */
export function cardChanges(seen: ReadVersion, shown: ReadVersion, at: number): CardChanges | undefined {
  const [before, after] = partsOfBoth(seen, shown);
  const added = unmatchedParts(after, before);
  const removed = unmatchedParts(before, after);
  const moved = !sameValue(
    before.map(({ key }) => key),
    after.map(({ key }) => key),
  );
  if (!moved && seen.title === shown.title && sameValue(seen.actions, shown.actions)) return undefined;
  return {
    at,
    added: added.length,
    removed: removed.length,
    rewritten: before.length > 0 && removed.length === before.length,
    marks: added.map(({ start }) => start),
  };
}
