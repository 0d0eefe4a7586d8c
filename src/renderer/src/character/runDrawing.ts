import type { CrewColors } from '../../../shared/stage/colors.ts';
import { STAGE_CLOCK, type StageClock } from '../../../shared/stage/stageClock.ts';
import { followLook } from '../design/wearLook.ts';
import { readCrewColors } from './crewColors.ts';
import { fitBacking, pixelRatio } from './fitBacking.ts';
import { skipHiddenPaint } from './hiddenPaint.ts';
import { prefersReducedMotion } from './reducedMotion.ts';

/** What the stage is drawn with: the page's own canvases, and those that are only drawn on others. */
export type Brush = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

/** One frame of a drawing loop. */
export interface StageFrame {
  /** Stage time, in ms. */
  readonly now: number;
  /** Stage time since the loop's last frame, in seconds and at most 0.05. */
  readonly step: number;
  /** The same in real time: eyes follow a pointer at their own pace, also while the stage goes slowly. */
  readonly realStep: number;
  /** Whether this is the still that stands for all motion, for people who asked for less of it. */
  readonly settled: boolean;
}

/** What a canvas of the stage is drawn by. */
export interface StageDrawing {
  /** The canvas's size in the page's pixels. */
  readonly size: () => { readonly width: number; readonly height: number };
  /** Moves models on. Runs for each frame, seen or not. */
  readonly advance?: (frame: StageFrame) => void;
  /** Draws on a cleared canvas, in the page's pixels from its upper left corner. May run again for the same moment. */
  readonly paint: (brush: Brush, frame: StageFrame, look: StageLook) => void;
  /** Changes with all that a still shows: a still is drawn anew only when this has changed. */
  readonly version?: () => number | string;
}

export interface StageLook {
  readonly colors: CrewColors;
  /** Pixels of the canvas for each of the page's. Blurs are measured in them, whatever the brush is set to. */
  readonly ratio: number;
}

/** Nothing moves on a still: it is looked at less often whether something has changed. */
const STILL_MS = 100;
/** Behind a screen models only move on. A longer wait than the clock's longest step would slow them down. */
const HIDDEN_MS = 30;

/**
 * Draws a canvas of the stage once for each of the browser's frames, until the returned function is called. What fails in
 * one frame is reported, and the next frame is drawn.
 */
export function runDrawing(clock: StageClock, canvas: HTMLCanvasElement, drawing: StageDrawing): () => void {
  let before: { readonly real: number; readonly now: number } | undefined;
  let colors: CrewColors | undefined;
  let holdsPicture = false;
  let shown: string | undefined;
  let failure: string | undefined;
  let hasEnded = false;
  let frame = 0;
  let pause: ReturnType<typeof setTimeout> | undefined;

  function draw(real: number): void {
    const now = clock.advance(real);
    const settled = prefersReducedMotion();
    const longest = STAGE_CLOCK.longestStepMs;
    const moment: StageFrame = {
      now,
      step: Math.min(now - (before?.now ?? now), longest) / 1000,
      realStep: Math.min(Math.max(0, real - (before?.real ?? real)), longest) / 1000,
      settled,
    };
    before = { real, now };
    drawing.advance?.(moment);

    const { width, height } = drawing.size();
    if (fitBacking(canvas, width, height)) holdsPicture = false;
    if (canvas.width === 0 || canvas.height === 0 || skipHiddenPaint(holdsPicture)) return;
    const still = settled ? `${drawing.version?.() ?? 0}` : undefined;
    if (holdsPicture && still !== undefined && still === shown) return;
    const brush = canvas.getContext('2d');
    if (!brush) return;
    colors ??= readCrewColors(canvas);
    const ratio = pixelRatio(canvas);
    brush.setTransform(1, 0, 0, 1, 0, 0);
    brush.clearRect(0, 0, canvas.width, canvas.height);
    brush.setTransform(ratio, 0, 0, ratio, 0, 0);
    drawing.paint(brush, moment, { colors, ratio });
    holdsPicture = true;
    shown = still;
  }

  function next(real: number): void {
    try {
      draw(real);
      failure = undefined;
    } catch (error) {
      // The same fault may come back sixty times a second: it is told once.
      if (failure !== String(error)) reportError(error);
      failure = String(error);
      canvas.getContext('2d')?.reset();
      holdsPicture = false;
    }
    if (hasEnded) return;
    const waitMs = prefersReducedMotion() ? STILL_MS : skipHiddenPaint(holdsPicture) ? HIDDEN_MS : 0;
    if (waitMs > 0) pause = setTimeout(request, waitMs);
    else request();
  }

  function request(): void {
    frame = requestAnimationFrame(next);
  }

  request();
  const endLook = followLook(() => {
    colors = undefined;
    holdsPicture = false;
  });
  return () => {
    hasEnded = true;
    cancelAnimationFrame(frame);
    clearTimeout(pause);
    endLook();
  };
}
