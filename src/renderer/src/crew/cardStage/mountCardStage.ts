import { hookSelector, hookValue } from '../../../../shared/codeNames.ts';
import { COVERED_STILL } from '../../../../shared/plugins/coveredStill.ts';
import type { CrewColors } from '../../../../shared/stage/colors.ts';
import { readCrewColors } from '../../character/crewColors.ts';
import { fitBacking, pixelRatio } from '../../character/fitBacking.ts';
import { prefersReducedMotion } from '../../character/reducedMotion.ts';
import type { Brush, StageLook } from '../../character/runDrawing.ts';
import { CARD_DRAWINGS } from './cardDrawings.ts';

/** One frame of a small stage. */
export interface CardFrame {
  /** Of the mark, in the page's pixels. */
  readonly width: number;
  /** Of the canvas, which reaches beyond the mark as halos do. */
  readonly side: number;
  readonly now: number;
  /** Since the last frame, in seconds. */
  readonly step: number;
  readonly settled: boolean;
}

export type CardDrawing = (brush: Brush, frame: CardFrame, look: StageLook) => void;

const LONGEST_STEP_S = 0.05;
/** How much larger than its mark a canvas is. */
const SIDE_SHARE = 2;
/** A still is looked at less often whether it still fits. */
const STILL_MS = 250;

/** Draws the steerwright and its crew live on each mark of a card's body, in place of the still that the mark carries. */
export function mountCardStage(): void {
  for (const mark of document.querySelectorAll<HTMLElement>(hookSelector('stage'))) {
    const begin = CARD_DRAWINGS[hookValue(mark.attributes, 'stage') ?? ''];
    if (begin) runOn(mark, begin());
  }
}

function runOn(mark: HTMLElement, draw: CardDrawing): void {
  const canvas = document.createElement('canvas');
  const theme = () => document.documentElement.dataset.theme;
  let colors: CrewColors | undefined;
  let worn = theme();
  let before: number | undefined;
  const next = (now: number) => {
    const width = mark.clientWidth;
    const side = Math.ceil(width * SIDE_SHARE);
    const settled = prefersReducedMotion();
    const step = Math.min((now - (before ?? now)) / 1000, LONGEST_STEP_S);
    const wasFitted = fitBacking(canvas, side);
    const brush = canvas.getContext('2d');
    if (!brush) return;
    if (theme() !== worn) colors = undefined;
    const isStill = settled && !wasFitted && colors !== undefined;
    if (side > 0 && !isStill) {
      worn = theme();
      colors ??= readCrewColors(mark);
      const ratio = pixelRatio(canvas);
      canvas.style.width = canvas.style.height = `${side}px`;
      brush.setTransform(1, 0, 0, 1, 0, 0);
      brush.clearRect(0, 0, canvas.width, canvas.height);
      brush.setTransform(ratio, 0, 0, ratio, 0, 0);
      draw(brush, { width, side, now, step, settled }, { colors, ratio });
      before = now;
      if (!canvas.isConnected) mark.append(canvas);
      mark.querySelector(`:scope > ${hookSelector('stage-still')}`)?.setAttribute(COVERED_STILL, '');
    }
    if (settled) setTimeout(() => requestAnimationFrame(next), STILL_MS);
    else requestAnimationFrame(next);
  };
  requestAnimationFrame(next);
}
