import type { BrowserBox, BrowserPoint } from '../../../shared/browser/engine.ts';
import type { ElementPlace, PagePart } from './pageParts.ts';

/** Where an element is drawn in the window; nothing when it isn't, or is no longer on the page. */
export async function boxOf({ part, backendNodeId }: ElementPlace): Promise<BrowserBox | undefined> {
  const [first] = await boxesOf({ part, backendNodeId });
  return first;
}

/** Each line of a link that wraps has a box of its own. */
export async function boxesOf({ part, backendNodeId }: ElementPlace): Promise<readonly BrowserBox[]> {
  try {
    const [{ quads }, frame] = await Promise.all([
      part.session.send('DOM.getContentQuads', { backendNodeId }),
      frameBox(part),
    ]);
    return quads.map((quad) => within(frame, boxAround(quad)));
  } catch {
    return [];
  }
}

/** A point of the window as the part of the page knows it that is drawn there. */
export async function pointWithin(part: PagePart, point: BrowserPoint): Promise<BrowserPoint> {
  const { x, y, scale } = await frameBox(part);
  return { x: (point.x - x) / scale, y: (point.y - y) / scale };
}

interface FrameBox {
  readonly x: number;
  readonly y: number;
  /** A page can draw a frame smaller than the frame itself knows. */
  readonly scale: number;
}

/** Where the window draws what another process draws for a frame. */
async function frameBox({ parent, frameId }: PagePart): Promise<FrameBox> {
  if (!parent) return { x: 0, y: 0, scale: 1 };
  const { backendNodeId } = await parent.session.send('DOM.getFrameOwner', { frameId });
  const [{ model }, outer] = await Promise.all([
    parent.session.send('DOM.getBoxModel', { backendNodeId }),
    frameBox(parent),
  ]);
  const { x, y } = within(outer, boxAround(model.content));
  const drawn = boxAround(model.border).width;
  return { x, y, scale: outer.scale * (model.width > 0 ? drawn / model.width : 1) };
}

function within(frame: FrameBox, { x, y, width, height }: BrowserBox): BrowserBox {
  const { scale } = frame;
  return { x: frame.x + x * scale, y: frame.y + y * scale, width: width * scale, height: height * scale };
}

function boxAround(quad: readonly number[]): BrowserBox {
  const xs = quad.filter((_, index) => index % 2 === 0);
  const ys = quad.filter((_, index) => index % 2 === 1);
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y };
}
