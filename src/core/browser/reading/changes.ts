import { browserCommand } from '../../../shared/browser/browserCommand.ts';
import { excerpt } from '../../../shared/common/cutText.ts';
import { WINDOW_CHARS, WINDOW_LINES } from './outlineWindow.ts';

export const NOTHING_CHANGED_LINE = 'changed: nothing changed in the outline.';
/** Longer stretches that differ aren't compared line by line. */
const COMPARED = 600;

/** What an action changed in the outline, as lines. Both sides are what the crewmate could read of it. */
export function changesOf(before: readonly string[], after: readonly string[]): readonly string[] {
  const { gone, come } = differences(before, after);
  const kept = new Set(come.flatMap((place) => refIn(after[place]) ?? []));
  const changes = [
    // A line that only changed is told as it is now.
    ...gone
      .filter((place) => !kept.has(refIn(before[place]) ?? ''))
      .map((place) => ({ place, line: `- line ${place + 1}: ${before[place]}` })),
    ...come.map((place) => ({ place, line: `+ line ${place + 1}: ${after[place]}` })),
  ].sort((a, b) => a.place - b.place);
  if (changes.length === 0) return [NOTHING_CHANGED_LINE];
  const shown: string[] = [];
  let length = 0;
  for (const { line } of changes) {
    length += line.length;
    if (shown.length >= WINDOW_LINES || (shown.length > 0 && length > WINDOW_CHARS)) break;
    shown.push(excerpt(line, WINDOW_CHARS));
  }
  const more = changes.length - shown.length;
  const rest = more > 0 ? [`… and ${more} more; ${browserCommand('snapshot')} reads the page`] : [];
  return ['changed:', ...shown, ...rest];
}

function refIn(line = ''): string | undefined {
  return /\[(g\d+:e\d+)\]/.exec(line)?.[1];
}

interface Differences {
  /** Places in the old outline. */
  readonly gone: readonly number[];
  /** Places in the new one. */
  readonly come: readonly number[];
}

/** The shortest way from one to the other where that is worked out quickly, and else all between what both begin and end with. */
function differences(before: readonly string[], after: readonly string[]): Differences {
  const shorter = Math.min(before.length, after.length);
  let head = 0;
  while (head < shorter && before[head] === after[head]) head += 1;
  let tail = 0;
  while (tail < shorter - head && before.at(-1 - tail) === after.at(-1 - tail)) tail += 1;
  const [old, now] = [before.slice(head, before.length - tail), after.slice(head, after.length - tail)];
  const all: Differences = {
    gone: old.map((_, place) => place + head),
    come: now.map((_, place) => place + head),
  };
  if (old.length === 0 || now.length === 0 || old.length > COMPARED || now.length > COMPARED) return all;
  const width = now.length + 1;
  // How many lines both have in common from here on.
  const common = new Uint16Array((old.length + 1) * width);
  const at = (a: number, b: number) => common[a * width + b] ?? 0;
  for (let a = old.length - 1; a >= 0; a -= 1) {
    for (let b = now.length - 1; b >= 0; b -= 1) {
      common[a * width + b] = old[a] === now[b] ? at(a + 1, b + 1) + 1 : Math.max(at(a + 1, b), at(a, b + 1));
    }
  }
  const [gone, come]: [number[], number[]] = [[], []];
  for (let [a, b] = [0, 0]; a < old.length || b < now.length; ) {
    if (a < old.length && b < now.length && old[a] === now[b]) {
      a += 1;
      b += 1;
    } else if (b >= now.length || (a < old.length && at(a + 1, b) >= at(a, b + 1))) gone.push(head + a++);
    else come.push(head + b++);
  }
  return { gone, come };
}
