/*
 * Compares two versions of a card and names the places in the newer one where something changed,
 * then finds those places again once further versions exist. The parts of both bodies are matched
 * against each other, the unmatched ones are grouped under their headings, and each group becomes
 * one target with a `start`. That `start` is valid only for the version it was taken from.
 * `resolveRevisionTargets` therefore needs that same version first in its list, followed by the
 * later ones in order.
 */
import { bodyShape } from '../../shared/cardMarkup/bodyShape.ts';
import {
  cardNavigationParts,
  type NavigationPart,
  unmatchedParts,
} from '../../shared/cardMarkup/navigationParts.ts';
import { REVISION_TARGETS_MAX } from '../../shared/cards/limits.ts';
import type { CardRevisionLinks, RevisionTarget } from '../../shared/cards/thread.ts';
import { sameValue } from '../../shared/common/sameValue.ts';
import {
  cardRevisionButtons,
  cardRevisionNumbered,
  cardRevisionPreview,
  cardRevisionTitle,
  cardRevisionUnnamed,
  cardRevisionWhole,
} from '../../shared/i18n/messages.ts';
import { partsOfBoth, type ReadVersion } from './cardVersion.ts';

/** Past this many changed parts, a revision is one place to go to. */
const CHANGED_PARTS_MAX = 512;

type Parts = readonly NavigationPart[];

/** The places in the newer version that the captain can be led to, by the headings they stand under. */
export function revisionLinks(older: ReadVersion, newer: ReadVersion): CardRevisionLinks | undefined {
  // `changedAreas` looks the parts of `after` up in a set by object identity, so `changed` and
  // `after` have to hold the same objects.
  const [before, after] = partsOfBoth(older, newer);
  const changed = unmatchedParts(after, before);
  const gone = unmatchedParts(before, after);
  const removed = gone.length;
  // One target for the entire body, at its first part, or at 0 when the newer body has no parts.
  const whole = (label: string): CardRevisionLinks => ({
    targets: [{ label, region: 'body', start: after[0]?.start ?? 0 }],
    removed,
  });
  // Asked first, so a changed preview body keeps its own label even when all its parts were
  // replaced. Title and button changes get no target of their own here.
  if (changed.length > 0 && isPreviewBody(newer.body)) return whole(cardRevisionPreview());
  // With 3 parts before, all 3 gone and 2 new ones, the body counts as replaced. An older body
  // without parts doesn't, so its additions are still listed by heading.
  const nothingLeft = before.length > 0 && gone.length === before.length && changed.length > 0;
  if (nothingLeft || changed.length > CHANGED_PARTS_MAX) return whole(cardRevisionWhole());
  const targets: RevisionTarget[] = [
    ...(older.title === newer.title ? [] : [{ label: cardRevisionTitle(), region: 'title' } as const]),
    ...changedAreas(after, new Set(changed)),
    ...(sameValue(older.actions, newer.actions)
      ? []
      : [{ label: cardRevisionButtons(), region: 'buttons' } as const]),
  ];
  // A revision that only took parts away still returns, with no targets and its `removed` count.
  if (targets.length === 0 && removed === 0) return undefined;
  // The cut falls on the end of the list: the buttons go first and the title last.
  return { targets: targets.slice(0, REVISION_TARGETS_MAX), removed };
}

/**
 * Where the targets of a revision lie in the newest of the versions from that revision on. A target whose part
 * changed again is its heading; one that has no sure place any more is left out.
 */
export function resolveRevisionTargets(
  targets: readonly RevisionTarget[],
  versions: readonly ReadVersion[],
): readonly RevisionTarget[] {
  if (versions.length < 2) return targets;
  const bodies = versions.map(({ body, pictures }) => cardNavigationParts(body, pictures));
  return targets.flatMap((target) => {
    // Title and button targets have no `start`, so they pass through unmoved.
    if (target.start === undefined) return target;
    const start = placeNow(target.start, bodies);
    return start === undefined ? [] : { ...target, start };
  });
}

/** The body is something to look at or to play with, whose parts are no places to read. */
export function isPreviewBody(body: string): boolean {
  const { styled, playable } = bodyShape(body);
  return styled || playable;
}

/**
 * Gives one target for each area with a change, at its first changed part. Numbers count changed
 * areas only: with changes under "Plan", "Risks" and a second "Plan", the two are numbered 1 and
 * 2, but if just one "Plan" changed it keeps its bare heading.
 */
function changedAreas(parts: Parts, changed: ReadonlySet<NavigationPart>): readonly RevisionTarget[] {
  const areas = [...areasOf(parts)].flatMap(({ heading, parts: inside }) => {
    const first = inside.find((part) => changed.has(part));
    return first ? { heading, start: first.start } : [];
  });
  const numbers = new Map<string, number>();
  return areas.map(({ heading, start }) => {
    const number = (numbers.get(heading) ?? 0) + 1;
    numbers.set(heading, number);
    const alone = areas.filter((area) => area.heading === heading).length === 1;
    const numbered = { label: heading, number: String(number) };
    if (heading === '') return { label: cardRevisionUnnamed(numbered), region: 'body', start };
    return { label: alone ? heading : cardRevisionNumbered(numbered), region: 'body', start };
  });
}

/**
 * Parts ahead of the first heading form an area with the heading ''. A heading belongs to the area
 * it opens, so a change to the heading itself counts there.
 */
function* areasOf(parts: Parts): Generator<{ readonly heading: string; readonly parts: Parts }> {
  let heading = '';
  let inside: NavigationPart[] = [];
  for (const part of parts) {
    if (part.kind === 'heading') {
      yield { heading, parts: inside };
      heading = part.heading ?? '';
      inside = [];
    }
    inside.push(part);
  }
  yield { heading, parts: inside };
}

function placeNow(start: number, bodies: readonly Parts[]): number | undefined {
  const [first = [], ...later] = bodies;
  const newest = later.at(-1) ?? [];
  // When no part starts there, the index is -1, `part` is undefined and the target is dropped.
  const at = first.findIndex((part) => part.start === start);
  const part = first[at];
  if (part === undefined) return undefined;
  // An unchanged part is found by its key, but only if the newest version has it exactly once;
  // otherwise its heading is followed instead.
  const standing = only(newest, ({ key }) => key === part.key);
  if (standing) return standing.start;
  // The slice includes the part itself, so a heading serves as its own.
  let heading = first.slice(0, at + 1).findLast(({ kind }) => kind === 'heading');
  // Goes version by version, because a heading may change its text in one and its id in the next.
  // A heading lost or ambiguous in one version ends the search, even if a later version has it
  // again.
  for (const parts of later) {
    const before = heading;
    if (before === undefined) return undefined;
    const headings = parts.filter(({ kind }) => kind === 'heading');
    const renamed = headings.filter(({ id }) => id !== undefined && id === before.id);
    heading =
      renamed.length > 0
        ? only(renamed, () => true)
        : only(headings, (each) => each.heading === before.heading);
  }
  return heading?.start;
}

function only(parts: Parts, matches: (part: NavigationPart) => boolean): NavigationPart | undefined {
  const found = parts.filter(matches);
  return found.length === 1 ? found[0] : undefined;
}
