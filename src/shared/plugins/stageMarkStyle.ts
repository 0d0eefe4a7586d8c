import { hookAttribute } from '../codeNames.ts';
import { COVERED_STILL } from './coveredStill.ts';

const [MARK, STILL] = [hookAttribute('stage'), hookAttribute('stage-still')];
const PICTURE = hookAttribute('picture');

/**
 * A mark lays out nothing of its own, and holds its canvas in its middle. A still that the viewer opens can be pressed and
 * reached by keyboard also while the live drawing covers it.
 */
export const STAGE_MARK_STYLE: string = [
  `[${MARK}]{position:relative;pointer-events:none}`,
  `[${MARK}]>canvas{position:absolute;top:50%;left:50%;max-width:none;margin:0;translate:-50% -50%}`,
  `[${STILL}][${COVERED_STILL}]>*{visibility:hidden}`,
  `[${STILL}][${PICTURE}]{pointer-events:auto}`,
].join('');
