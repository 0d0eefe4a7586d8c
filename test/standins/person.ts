import { z } from 'zod';
import { settledWithin } from '../../src/core/common/settledWithin.ts';
import { ignoreEnd } from '../../src/main/webview/chromium/browser.ts';
import { ChromiumWindow } from '../../src/main/webview/chromium/window.ts';
import type { CommandParameters } from '../../src/main/webview/devtools/protocol.ts';
import type { WebWindow, WindowSize } from '../../src/main/webview/webview.ts';
import { PATIENCE_MS } from './patience.ts';

const point = z.object({ x: z.number(), y: z.number() });
type Point = z.infer<typeof point>;
const SHIFT = 8;
const SWITCHES: Readonly<Record<string, number>> = { Alt: 1, Control: 2, Meta: 4, Shift: SHIFT };
/** The browser never answers for input to a frame that went away by it. */
const INPUT_LIMIT_MS = 5_000;
/** What moves for longer is pressed on its way. */
const STILL_LIMIT_MS = 1_000;
/** An expression that waits in the page gives up first, and says what for. */
const READ_LIMIT_MS = PATIENCE_MS + 10_000;
const KEY_CODES: Readonly<Record<string, number>> = { Enter: 13, Escape: 27, Tab: 9, F5: 116, F6: 117 };

/** Sits at a window in the person's place, for tests that run the real browser. */
export class Person {
  readonly #window: ChromiumWindow;

  constructor(window: WebWindow) {
    if (!(window instanceof ChromiumWindow)) throw new Error('Only a real window has someone before it.');
    this.#window = window;
  }

  /** The value of an expression in the page, awaited, as JSON carries it. */
  async read(expression: string): Promise<unknown> {
    const answer = await settledWithin(
      this.#window.evaluate(expression).then((value) => ({ value })),
      READ_LIMIT_MS,
    );
    if (!answer) throw new Error(`The page never answered: ${expression}`);
    return answer.value;
  }

  /** Presses a key once, such as `k` or `Control+Shift+K`, wherever the keyboard is. */
  async press(keys: string): Promise<void> {
    const [key = '', ...held] = keys.split(/(?<=.)\+/).reverse();
    const modifiers = held.reduce((sum, name) => sum | (SWITCHES[name] ?? 0), 0);
    const isLetter = /^[a-z]$/i.test(key);
    const press = {
      key,
      modifiers,
      code: isLetter ? `Key${key.toUpperCase()}` : key,
      windowsVirtualKeyCode: KEY_CODES[key] ?? key.toUpperCase().charCodeAt(0),
    };
    const text = key === 'Enter' ? '\r' : key.length === 1 && !(modifiers & ~SHIFT) ? key : '';
    await this.#type({
      type: 'keyDown',
      ...press,
      ...(text ? { text } : {}),
    });
    await this.#type({ type: 'keyUp', ...press });
  }

  /** Clicks in the middle of the first element that a selector finds, a frame among them. */
  async click(selector: string): Promise<void> {
    const letGo = await this.hold(selector);
    await letGo();
  }

  /** Presses there, until the returned function is called. What still moves is waited for, as a person would. */
  async hold(selector: string): Promise<() => Promise<void>> {
    const middle = await this.read(`new Promise((resolve, reject) => {
      const middleOf = () => {
        const { x, y, width, height } = document.querySelector(${JSON.stringify(selector)}).getBoundingClientRect();
        return { x: x + width / 2, y: y + height / 2 };
      };
      const end = performance.now() + ${STILL_LIMIT_MS};
      const look = (last) => {
        try {
          const now = middleOf();
          const isStill = now.x === last?.x && now.y === last.y;
          if (isStill || performance.now() > end) resolve(now);
          else requestAnimationFrame(() => look(now));
        } catch (error) {
          reject(error);
        }
      };
      look();
    })`);
    return this.holdAt(point.parse(middle));
  }

  /** Moves the pointer to a place in the window and lets it rest there. */
  async restAt(place: Point): Promise<void> {
    await this.#point({ type: 'mouseMoved', ...place });
  }

  /** Presses at a place in the window, until the returned function is called. */
  async holdAt(at: Point): Promise<() => Promise<void>> {
    const place = { ...at, button: 'left', clickCount: 1 } as const;
    await this.#point({ type: 'mousePressed', ...place });
    return async () => {
      await this.#point({ type: 'mouseReleased', ...place });
    };
  }

  /** Presses at one place and lets go at another, with the pointer moving there in between. */
  async drag(from: Point, to: Point): Promise<void> {
    const held = { button: 'left', buttons: 1, clickCount: 1 } as const;
    await this.#point({ type: 'mousePressed', ...from, ...held });
    for (const part of [0.3, 0.6, 1]) {
      const place = { x: from.x + (to.x - from.x) * part, y: from.y + (to.y - from.y) * part };
      await this.#point({ type: 'mouseMoved', ...place, ...held });
    }
    await this.#point({ type: 'mouseReleased', ...to, ...held, buttons: 0 });
  }

  /** Moves the pointer to a place while it is pressed. */
  async dragTo(place: Point): Promise<void> {
    const held = { button: 'left', buttons: 1 } as const;
    await this.#point({ type: 'mouseMoved', ...place, ...held });
  }

  /** Makes the window's content so large. */
  async resize({ width, height }: WindowSize): Promise<void> {
    const size = { width, height, deviceScaleFactor: 1, mobile: false };
    await this.#window.session.send('Emulation.setDeviceMetricsOverride', size);
  }

  /** Goes away from the computer, or is back. */
  async goAway(isAway: boolean): Promise<void> {
    const state = { isUserActive: !isAway, isScreenUnlocked: true };
    await this.#window.session.send('Emulation.setIdleOverride', state);
  }

  /** Picks these files in every file dialog of the browser from now on. */
  async willPick(files: readonly string[]): Promise<void> {
    const { session } = this.#window;
    session.on('Page.fileChooserOpened', ({ backendNodeId = 0 }) =>
      session.send('DOM.setFileInputFiles', { files, backendNodeId }),
    );
    await session.send('Page.setInterceptFileChooserDialog', { enabled: true });
  }

  /** Crashes the page's process; only `reload` brings the page back. */
  crashPage(): void {
    ignoreEnd(this.#window.session.send('Page.crash'));
  }

  /** What the window shows now, as a PNG. */
  async picture(): Promise<Uint8Array> {
    const { data } = await this.#window.session.send('Page.captureScreenshot');
    return Buffer.from(data, 'base64');
  }

  async #type(event: CommandParameters['Input.dispatchKeyEvent']): Promise<void> {
    await settledWithin(this.#window.session.send('Input.dispatchKeyEvent', event), INPUT_LIMIT_MS);
  }

  async #point(event: CommandParameters['Input.dispatchMouseEvent']): Promise<void> {
    await settledWithin(this.#window.session.send('Input.dispatchMouseEvent', event), INPUT_LIMIT_MS);
  }
}
