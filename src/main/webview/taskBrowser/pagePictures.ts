/*
 * Takes PNG pictures of a page, whole, as shown or cut to one element, with chosen elements
 * painted over. A capture first draws the page taller if its content needs that, then takes the
 * picture, and afterwards restores the size. Boxes of covered elements are read before and after
 * the screenshot, and a picture counts only if both readings agree. Cutting and painting run as a
 * script in the isolated world, so the picture travels there and back as base64.
 */
import type { BrowserBox, BrowserPicture } from '../../../shared/browser/engine.ts';
import type { TaskBrowserSize } from '../../../shared/browser/taskBrowser.ts';
import { boxesOf, boxOf } from './elementPlaces.ts';
import type { IsolatedWorld } from './isolatedWorld.ts';
import type { ElementPlace, PageParts } from './pageParts.ts';
import { IS_HIDDEN, NEXT_FRAME, RETOUCH } from './pageScripts.ts';

export interface Capture {
  readonly fullPage?: boolean;
  /**
   * A number as `targetNumber` makes it. It decides the cut even when `fullPage` is set too.
   */
  readonly target?: number;
  readonly covered?: readonly number[];
}

/** The browser draws no taller page. */
const HEIGHT_MAX = 16_000;
/** A page that moves while it is taken is taken again, so often. */
const TRIES = 5;
/** What a covered field holds can stand out of its box by so much. */
const COVER_MARGIN = 4;
/**
 * A PNG starts with 8 bytes of signature, then 4 of chunk length and 4 of chunk type, so the width
 * begins at byte 16 and the height 4 bytes later.
 */
const PNG_WIDTH_AT = 16;
const PNG_HEIGHT_AT = 20;

/** Makes pictures of a page. Its own size is `size`, and `setSize` makes it draw at another one for a while. */
export class PagePictures {
  readonly #parts: PageParts;
  readonly #world: IsolatedWorld;
  readonly #size: () => TaskBrowserSize;
  readonly #setSize: (size: TaskBrowserSize) => Promise<unknown>;

  constructor(
    parts: PageParts,
    world: IsolatedWorld,
    size: () => TaskBrowserSize,
    setSize: (size: TaskBrowserSize) => Promise<unknown>,
  ) {
    this.#parts = parts;
    this.#world = world;
    this.#size = size;
    this.#setSize = setSize;
  }

  async capture({ fullPage, target, covered = [] }: Capture): Promise<BrowserPicture | undefined> {
    const element = target === undefined ? undefined : this.#parts.placeOf(target);
    // Asked before any resizing, so an element that is gone or has no box leaves the page as it
    // was.
    if (target !== undefined && (!element || !(await boxOf(element)))) return undefined;
    const size = this.#size();
    const content = fullPage || element ? await this.#contentHeight() : 0;
    const isGrown = content > size.height;
    // With a window 800 high, content of 2400.3 is drawn at 2401, and content of 20000 at 16000.
    if (isGrown) await this.#drawAt({ width: size.width, height: Math.min(content, HEIGHT_MAX) });
    try {
      // Without this await, the size would be restored while the picture is still being taken.
      return await this.#taken(element, covered);
    } finally {
      // A failure here is dropped, so it can't replace the picture or the error from above.
      if (isGrown) await this.#drawAt(size).catch(() => {});
    }
  }

  async #taken(
    element: ElementPlace | undefined,
    covered: readonly number[],
  ): Promise<BrowserPicture | undefined> {
    for (let left = TRIES; left > 0; left -= 1) {
      const boxes = await this.#boxes(covered);
      const place = element && (await boxOf(element));
      if (element && !place) return undefined;
      const { data } = await this.#parts.root.session.send('Page.captureScreenshot', { format: 'png' });
      // The elements moved in between, so these boxes may miss them in this picture, which is
      // thrown away.
      if (covered.length > 0 && JSON.stringify(boxes) !== JSON.stringify(await this.#boxes(covered)))
        continue;
      const png = Buffer.from(data, 'base64');
      if (!place && boxes.length === 0) return picture(png);
      const crop = place ? outward(place) : { x: 0, y: 0, ...sizeOf(png) };
      return picture(Buffer.from(await this.#retouched(data, crop, boxes), 'base64'));
    }
    throw new Error('The page moves, so what it may not show could not be covered.');
  }

  /** Where the covered elements are drawn. Throws for one that may be anywhere. */
  async #boxes(covered: readonly number[]): Promise<readonly BrowserBox[]> {
    const found = await Promise.all(
      covered.map(async (target) => {
        const place = this.#parts.placeOf(target);
        const boxes = place ? await boxesOf(place) : [];
        // No boxes are fine only for an element known to be hidden; otherwise the whole capture
        // fails rather than show it.
        if (boxes.length > 0 || (place && (await isHidden(place)))) return boxes;
        throw new Error('The page changed, so what it may not show could not be covered.');
      }),
    );
    return found.flat().map(({ x, y, width, height }) =>
      outward({
        x: x - COVER_MARGIN,
        y: y - COVER_MARGIN,
        width: width + 2 * COVER_MARGIN,
        height: height + 2 * COVER_MARGIN,
      }),
    );
  }

  async #retouched(png: string, crop: BrowserBox, covered: readonly BrowserBox[]): Promise<string> {
    const made = await this.#world.run(RETOUCH({ png, crop, covered }));
    if (typeof made !== 'string') throw new Error('The picture could not be made.');
    return made;
  }

  async #contentHeight(): Promise<number> {
    const { cssContentSize } = await this.#parts.root.session.send('Page.getLayoutMetrics');
    return Math.ceil(cssContentSize.height);
  }

  async #drawAt(size: TaskBrowserSize): Promise<void> {
    await this.#setSize(size);
    // Boxes and pictures taken before the next frame could still be of the old size.
    await this.#world.run(NEXT_FRAME);
  }
}

async function isHidden({ part: { session }, backendNodeId }: ElementPlace): Promise<boolean> {
  try {
    const { object } = await session.send('DOM.resolveNode', { backendNodeId });
    const { result } = await session.send('Runtime.callFunctionOn', {
      ...{ objectId: object.objectId ?? '', functionDeclaration: IS_HIDDEN, returnByValue: true },
    });
    return result.value === true;
  } catch {
    // Not knowing counts as not hidden, which makes `#boxes` throw.
    return false;
  }
}

/** In whole pixels that hold all of it. */
function outward({ x, y, width, height }: BrowserBox): BrowserBox {
  const [left, top] = [Math.floor(x), Math.floor(y)];
  // The far edge is rounded, not the width: x 0.5 and width 10 end at 10.5, so the box runs from 0
  // to 11.
  return { x: left, y: top, width: Math.ceil(x + width) - left, height: Math.ceil(y + height) - top };
}

function picture(png: Buffer): BrowserPicture {
  return { png, ...sizeOf(png) };
}

function sizeOf(png: Buffer): { readonly width: number; readonly height: number } {
  return { width: png.readUInt32BE(PNG_WIDTH_AT), height: png.readUInt32BE(PNG_HEIGHT_AT) };
}
