import { hookClass } from '../../../shared/codeNames.ts';
import { type Box, bringIntoSight } from './bringIntoSight.ts';

/** Lights what was found in this document, and the match that is shown apart from the others. */
export function lightFound(ranges: readonly AbstractRange[], shown: AbstractRange | undefined): void {
  setLight(hookClass('find'), ranges, 0);
  setLight(hookClass('find-current'), shown ? [shown] : [], 1);
}

/** Opens whatever is folded around a match, and brings it into sight in this document; answers where it is then. */
export function showFound(match: StaticRange): Box {
  const { startContainer, startOffset, endContainer, endOffset } = match;
  const around = startContainer.parentElement;
  for (let fold = around?.closest('details'); fold; fold = fold.parentElement?.closest('details')) {
    if (!(fold.open || around?.closest('summary')?.parentElement === fold)) fold.open = true;
  }
  const range = document.createRange();
  range.setStart(startContainer, startOffset);
  range.setEnd(endContainer, endOffset);
  return bringIntoSight(around, range.getBoundingClientRect());
}

/** Lights places of this document by the name that style sheets know them by. */
export function setLight(name: string, ranges: readonly AbstractRange[], priority: number): void {
  if (ranges.length === 0) {
    CSS.highlights.delete(name);
    return;
  }
  const light = new Highlight();
  for (const range of ranges) light.add(range);
  light.priority = priority;
  CSS.highlights.set(name, light);
}
