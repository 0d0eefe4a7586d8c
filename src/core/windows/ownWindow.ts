import { randomUUID } from 'node:crypto';
import { ownWindowMissing } from '../../shared/i18n/messages.ts';
import type { OwnWindowAnswer, OwnWindowAsk } from '../../shared/records/ownWindow.ts';
import type { BrowserViewer } from '../actor.ts';
import type { CoreEventSink } from '../events.ts';

interface WaitingAsk {
  readonly window: BrowserViewer;
  readonly kind: OwnWindowAsk['kind'];
  readonly settle: (answer: OwnWindowAnswer) => void;
  readonly fail: () => void;
}

/**
 * The window beside a core that a command started. Some things only the program of this computer can answer, such as
 * what starts at login, so the core asks that window.
 */
export class OwnWindow {
  readonly #emit: CoreEventSink;
  readonly #waiting = new Map<string, WaitingAsk>();
  #window: BrowserViewer | undefined;
  #focused = false;

  constructor(emit: CoreEventSink) {
    this.#emit = emit;
  }

  get focused(): boolean {
    return this.#focused;
  }

  /** Takes a window for this computer's own, until it goes or another one takes its place. */
  register(window: BrowserViewer): void {
    if (window === this.#window) return;
    this.#window = window;
    this.#focused = false;
    window.onGone(() => this.#forget(window));
  }

  focus(window: BrowserViewer, focused: boolean): void {
    if (window === this.#window) this.#focused = focused;
  }

  /** Rejects at once where there is no such window, and as soon as the asked one goes. */
  ask(ask: OwnWindowAsk): Promise<OwnWindowAnswer> {
    const window = this.#window;
    if (window === undefined) return Promise.reject(new Error(ownWindowMissing()));
    const { promise, resolve, reject } = Promise.withResolvers<OwnWindowAnswer>();
    const id = randomUUID();
    const fail = () => reject(new Error(ownWindowMissing()));
    this.#waiting.set(id, { window, kind: ask.kind, settle: resolve, fail });
    this.#emit('amx:own-window:ask', { id, ask });
    return promise;
  }

  /** Every paired view hears an ask as well; only an answer of the window that was asked counts. */
  answer(window: BrowserViewer, id: string, answer: OwnWindowAnswer): void {
    const waiting = this.#waiting.get(id);
    if (waiting?.window !== window || waiting.kind !== answer.kind) return;
    this.#waiting.delete(id);
    waiting.settle(answer);
  }

  #forget(window: BrowserViewer): void {
    if (window === this.#window) {
      this.#window = undefined;
      this.#focused = false;
    }
    for (const [id, waiting] of this.#waiting) {
      if (waiting.window !== window) continue;
      this.#waiting.delete(id);
      waiting.fail();
    }
  }
}
