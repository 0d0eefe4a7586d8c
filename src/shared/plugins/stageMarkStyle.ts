import { hookAttribute } from '../codeNames.ts';

/** On a still over which the live drawing is up. */
export const COVERED_STILL = 'data-covered';

const [MARK, STILL] = [hookAttribute('stage'), hookAttribute('stage-still')];

/** A mark lays out nothing of its own, and holds its canvas in its middle. */
export const STAGE_MARK_STYLE: string = [
  `[${MARK}]{position:relative;pointer-events:none}`,
  `[${MARK}]>canvas{position:absolute;top:50%;left:50%;max-width:none;margin:0;translate:-50% -50%}`,
  `[${STILL}][${COVERED_STILL}]{visibility:hidden}`,
].join('');
