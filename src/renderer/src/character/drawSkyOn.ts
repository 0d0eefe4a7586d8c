import { RADIUS_SHARE } from './drawFigure.ts';
import { drawSky, type SkyPlace } from './drawSky.ts';
import { liveStage } from './liveStage.ts';
import { prefersReducedMotion } from './reducedMotion.ts';
import { runDrawing } from './runDrawing.ts';

/** Words that stand on the stage itself: the sky keeps clear of them. */
const WORDS = '.stage-greeting[data-shown="true"], .last-turn';

export interface HomeSky {
  /** Begins to draw when something happens in the sky, and stops after it. Called for each frame. */
  readonly follow: () => void;
  readonly end: () => void;
}

/** Draws the sky over the whole stage, behind all that stands there. An empty one takes neither time nor memory. */
export function drawSkyOn(canvas: HTMLCanvasElement, figure: HTMLCanvasElement): HomeSky {
  const { clock, character } = liveStage;
  let endDrawing: (() => void) | undefined;
  const end = () => {
    endDrawing?.();
    endDrawing = undefined;
    canvas.width = 0;
  };
  return {
    end,
    follow() {
      const isEmpty = prefersReducedMotion() || !character.sky.moment(clock.now);
      if (isEmpty && endDrawing) end();
      if (!isEmpty) endDrawing ??= drawPieces(canvas, figure);
    },
  };
}

function drawPieces(canvas: HTMLCanvasElement, figure: HTMLCanvasElement): () => void {
  const { clock, character } = liveStage;
  let place: SkyPlace | undefined;
  return runDrawing(clock, canvas, {
    size() {
      place = coverStage(canvas, figure);
      return place;
    },
    paint(brush, { now }, look) {
      const moment = character.sky.moment(now);
      if (place && moment) drawSky(brush, place, moment, look, character.sky.meteors.frame(now));
    },
  });
}

/** Lays the canvas over the stage, which the steerwright's own place is only a part of. */
function coverStage(canvas: HTMLCanvasElement, figure: HTMLCanvasElement): SkyPlace {
  const stage = canvas.closest('.window-stage') ?? document.body;
  const room = stage.getBoundingClientRect();
  const own = (canvas.parentElement ?? stage).getBoundingClientRect();
  // Boxes are told in the window's pixels, which the size of the whole window multiplies.
  const zoom = canvas.currentCSSZoom;
  const boxOf = (element: Element) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    return {
      x: (left + width / 2 - room.left) / zoom,
      y: (top + height / 2 - room.top) / zoom,
      width: width / zoom,
      height: height / zoom,
    };
  };
  const { x, y, width: side } = boxOf(figure);
  const [width, height] = [room.width / zoom, room.height / zoom];
  Object.assign(canvas.style, {
    left: `${(room.left - own.left) / zoom}px`,
    top: `${(room.top - own.top) / zoom}px`,
    width: `${width}px`,
    height: `${height}px`,
  });
  const words = [...stage.ownerDocument.querySelectorAll(WORDS)].map(boxOf);
  return { x, y, width, height, radius: side * RADIUS_SHARE, words };
}
