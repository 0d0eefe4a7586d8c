import { RADIUS_SHARE } from './drawFigure.ts';
import { drawSky, type SkyPlace } from './drawSky.ts';
import { liveStage } from './liveStage.ts';
import { runDrawing } from './runDrawing.ts';

/** A canvas that nothing happens on takes no memory. */
const NO_SKY = { width: 1, height: 1 };
/** Words that stand on the stage itself: the sky keeps clear of them. */
const WORDS = '.stage-greeting[data-shown="true"], .last-turn';

/** Draws the sky over the whole stage, behind all that stands there, until the returned function is called. */
export function drawSkyOn(canvas: HTMLCanvasElement, figure: HTMLCanvasElement): () => void {
  const { clock, character } = liveStage;
  let place: SkyPlace | undefined;
  return runDrawing(clock, canvas, {
    size() {
      place = character.sky.moment(clock.now) && coverStage(canvas, figure);
      return place ?? NO_SKY;
    },
    paint(brush, { now, settled }, look) {
      const moment = character.sky.moment(now);
      if (!place || !moment || settled) return;
      drawSky(brush, place, moment, look, character.sky.meteors.frame(now));
    },
  });
}

/** Lays the canvas over the stage, which the steerwright's own place is only a part of. */
function coverStage(canvas: HTMLCanvasElement, figure: HTMLCanvasElement): SkyPlace | undefined {
  const [stage, parent] = [canvas.closest('.window-stage'), canvas.parentElement];
  if (!stage || !parent) return undefined;
  const [room, own] = [stage.getBoundingClientRect(), parent.getBoundingClientRect()];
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
