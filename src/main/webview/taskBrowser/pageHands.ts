/*
 * Turns clicks, drags, keys, text and scrolling into DevTools input commands, and runs small
 * functions on page elements. Mouse and keyboard events go to the session of the root part, while
 * work on an element goes to the session of the part that placeOf finds for it. Presses, moves and
 * releases, whether from click, drag or input, pass through #pointer, which keeps the held buttons
 * in #pressed; wheel events don't. Where placeOf finds nothing, methods give a plain result
 * instead of throwing.
 */
import { setTimeout as after } from 'node:timers/promises';
import { z } from 'zod';
import type { BrowserKey, ScrollDirection } from '../../../shared/browser/browserKeys.ts';
import type { BrowserPoint, ChoiceResult } from '../../../shared/browser/engine.ts';
import type { TaskBrowserInput, TaskBrowserSize } from '../../../shared/browser/taskBrowser.ts';
import { boxOf, pointWithin } from './elementPlaces.ts';
import type { IsolatedWorld } from './isolatedWorld.ts';
import { KEY_DEFINITIONS } from './keys.ts';
import type { PageParts } from './pageParts.ts';
import { AWAIT_SCROLL, CHOOSE, IS_COVERED, NEXT_FRAME, SCROLL_ENDED, SELECT_ALL } from './pageScripts.ts';

/** How long a wheel scroll waits for the page to say that it ended. */
export const SCROLL_END_MS = 1_000;
/** How much longer the app itself waits, whatever the page does with its timers. */
const SCROLL_END_MARGIN_MS = 50;
/**
 * With a page 1000 pixels high, one wheel scroll moves 800, which leaves a fifth of the old view
 * in sight.
 */
const WHEEL_SHARE = 0.8;
/** A page that moves smoothly to an element passes through so many frames at most. */
const FRAMES_TO_ELEMENT = 60;

/**
 * Bit values, so held buttons add up: left and right together are 3.
 */
const BUTTONS = { none: 0, left: 1, right: 2, middle: 4 } as const;

const choiceSchema = z.union([
  z.object({ kind: z.enum(['chosen', 'not-a-list', 'takes-no-text']) }),
  z.object({ kind: z.literal('no-match'), options: z.array(z.string()) }),
  z.object({ kind: z.literal('malformed'), example: z.string() }),
]);

type Pointer = Extract<TaskBrowserInput, { kind: 'pointer' }>;

/** Real input on a page, as its browser gets it from a mouse and a keyboard. */
export class PageHands {
  readonly #parts: PageParts;
  readonly #world: IsolatedWorld;
  readonly #size: () => TaskBrowserSize;
  #pressed = 0;

  constructor(parts: PageParts, world: IsolatedWorld, size: () => TaskBrowserSize) {
    this.#parts = parts;
    this.#world = world;
    this.#size = size;
  }

  async click(point: BrowserPoint, landed?: () => void): Promise<void> {
    await this.hover(point);
    // #pointer runs up to its send before it returns, so landed is called after the press went out
    // but before the browser has answered it.
    const pressed = this.#pointer({ ...LEFT, ...point, type: 'down' });
    landed?.();
    await pressed;
    await this.#pointer({ ...LEFT, ...point, type: 'up' });
  }

  async isCovered(target: number, point: BrowserPoint): Promise<boolean> {
    const place = this.#parts.placeOf(target);
    if (!place) return false;
    const { x, y } = await pointWithin(place.part, point);
    return (await this.#callOn(target, IS_COVERED, x, y)) === true;
  }

  hover(point: BrowserPoint): Promise<void> {
    return this.#pointer({ ...LEFT, ...point, type: 'move', button: 'none', clickCount: 0 });
  }

  async drag(from: BrowserPoint, to: BrowserPoint): Promise<void> {
    await this.hover(from);
    await this.#pointer({ ...LEFT, ...from, type: 'down' });
    // Pages take a press for a drag once it has moved, and look where it is on the way.
    for (const share of [0.1, 0.5, 0.9, 1]) {
      // From x 100 to x 300 the moves go to 120, 200, 280 and 300.
      const [x, y] = [from.x + (to.x - from.x) * share, from.y + (to.y - from.y) * share];
      await this.#pointer({ ...LEFT, x, y, type: 'move' });
    }
    await this.#pointer({ ...LEFT, ...to, type: 'up' });
  }

  /**
   * With selectAll the old content is selected, so that text inserted next takes its place.
   */
  async focus(target: number, selectAll = false): Promise<void> {
    const place = this.#parts.placeOf(target);
    if (!place) return;
    const { session } = place.part;
    await session.send('DOM.focus', { backendNodeId: place.backendNodeId });
    if (selectAll) await this.#callOn(target, SELECT_ALL);
  }

  async insertText(text: string): Promise<void> {
    await this.#session.send('Input.insertText', { text });
  }

  async press(name: BrowserKey, landed?: () => void): Promise<void> {
    // text is split off so that the keyUp below doesn't carry it; a key without text goes down as
    // rawKeyDown, which types nothing.
    const { text, ...key } = KEY_DEFINITIONS[name];
    const typed =
      text === undefined ? ({ type: 'rawKeyDown' } as const) : ({ type: 'keyDown', text } as const);
    const pressed = this.#session.send('Input.dispatchKeyEvent', { ...key, ...typed });
    landed?.();
    await pressed;
    await this.#session.send('Input.dispatchKeyEvent', { ...key, type: 'keyUp' });
  }

  async scroll(to: ScrollDirection | number): Promise<void> {
    if (typeof to === 'number') return this.#scrollToElement(to);
    if (to === 'top' || to === 'bottom') {
      const place = to === 'top' ? '0' : 'document.scrollingElement.scrollHeight';
      await this.#world.run(`document.scrollingElement?.scrollTo({ top: ${place}, behavior: 'instant' })`);
      return void (await this.#world.run(NEXT_FRAME));
    }
    const { width, height } = this.#size();
    // Set up before the wheel turns, as the scroll could otherwise end before the page listens for
    // it; a falsy answer means that no wheel is sent.
    if (!(await this.#world.run(AWAIT_SCROLL(to === 'down', SCROLL_END_MS)))) return;
    const deltaY = Math.round(height * WHEEL_SHARE) * (to === 'down' ? 1 : -1);
    const wheel = { type: 'mouseWheel', x: width / 2, y: height / 2, deltaX: 0, deltaY } as const;
    await this.#session.send('Input.dispatchMouseEvent', wheel);
    // The page gets 1000 ms and the app waits 1050, so the page's own limit normally comes first.
    // With ref false the timer doesn't keep the process running.
    const limit = after(SCROLL_END_MS + SCROLL_END_MARGIN_MS, undefined, { ref: false });
    await Promise.race([this.#world.run(SCROLL_ENDED), limit]);
  }

  async choose(target: number, option: string): Promise<ChoiceResult> {
    // A failed call, a missing element and an answer of unknown shape all leave data undefined,
    // and so end as not-a-list.
    const chosen = await this.#callOn(target, CHOOSE, option).catch(() => undefined);
    const { data } = choiceSchema.safeParse(chosen);
    return data ?? { kind: 'not-a-list' };
  }

  /** What the captain does on the page. */
  async input(input: Exclude<TaskBrowserInput, { kind: 'back' | 'forward' | 'reload' }>): Promise<void> {
    if (input.kind === 'pointer') return this.#pointer(input);
    if (input.kind === 'text') return this.insertText(input.text);
    if (input.kind === 'wheel') {
      // The DevTools event has no kind, so it is taken out before the rest is passed on.
      const { kind: _kind, ...wheel } = input;
      return void (await this.#session.send('Input.dispatchMouseEvent', { type: 'mouseWheel', ...wheel }));
    }
    const { key, code, keyCode: windowsVirtualKeyCode, modifiers, text, type } = input;
    const pressed =
      text === undefined ? ({ type: 'rawKeyDown' } as const) : ({ type: 'keyDown', text } as const);
    await this.#session.send('Input.dispatchKeyEvent', {
      ...{ key, code, windowsVirtualKeyCode, modifiers },
      ...(type === 'down' ? pressed : { type: 'keyUp' }),
    });
  }

  get #session() {
    return this.#parts.root.session;
  }

  async #pointer({ type, x, y, button, clickCount, modifiers }: Omit<Pointer, 'kind'>): Promise<void> {
    // The mask changes before the event goes out, so buttons counts the one just pressed and not
    // the one just released. Left down gives 1, right down then 3, left up then 2.
    if (type === 'down') this.#pressed |= BUTTONS[button];
    if (type === 'up') this.#pressed &= ~BUTTONS[button];
    await this.#session.send('Input.dispatchMouseEvent', {
      type: type === 'move' ? 'mouseMoved' : type === 'down' ? 'mousePressed' : 'mouseReleased',
      ...{ x, y, button, clickCount, modifiers, buttons: this.#pressed },
    });
  }

  async #scrollToElement(target: number): Promise<void> {
    const place = this.#parts.placeOf(target);
    if (!place) return;
    const { backendNodeId, part } = place;
    // Taken before the scroll, so an element that needs no scrolling matches at the first look and
    // the method returns at once. Two looks without a box count as equal too.
    let before = await boxOf(place);
    await part.session.send('DOM.scrollIntoViewIfNeeded', { backendNodeId }).catch(() => {});
    for (let frame = 0; frame < FRAMES_TO_ELEMENT; frame += 1) {
      const now = await boxOf(place);
      if (now?.x === before?.x && now?.y === before?.y) return;
      before = now;
      await this.#world.run(NEXT_FRAME);
    }
  }

  /** Calls a function on an element, and answers what it returns; nothing where the element is gone. */
  async #callOn(
    target: number,
    functionDeclaration: string,
    ...given: readonly (string | number)[]
  ): Promise<unknown> {
    const place = this.#parts.placeOf(target);
    if (!place) return undefined;
    const { session } = place.part;
    const { object } = await session.send('DOM.resolveNode', { backendNodeId: place.backendNodeId });
    // The element becomes this in the function. Values travel as arguments, so text needs no
    // quoting, and returnByValue brings back the data rather than a handle.
    const { result } = await session.send('Runtime.callFunctionOn', {
      ...{ objectId: object.objectId ?? '', functionDeclaration, returnByValue: true },
      arguments: given.map((value) => ({ value })),
    });
    return result.value;
  }
}

/**
 * Stands below the class but is read only when its methods run, after the module has been
 * evaluated.
 */
const LEFT = { button: 'left', clickCount: 1, modifiers: 0 } as const;
