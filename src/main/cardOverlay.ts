import type { WebWindow } from './webview/webview.ts';

export interface CardOverlayOptions {
  readonly openWindow: () => Promise<WebWindow>;
}

export interface OverlayStart {
  readonly cardId: string | null;
  readonly text: string;
}

/**
 * The cards in a small window of their own. It takes the words of the main message over from the window that opened it,
 * and that one gets back what was not sent.
 */
export class CardOverlay {
  readonly #options: CardOverlayOptions;
  #opening: Promise<WebWindow> | null = null;
  #start: OverlayStart | null = null;

  constructor(options: CardOverlayOptions) {
    this.#options = options;
  }

  /** Answers whether the window was lent the words: one that is open already has its own, and only comes forward. */
  async open(lender: WebWindow, start: OverlayStart): Promise<boolean> {
    if (this.#opening) {
      await (await this.#opening).show();
      return false;
    }
    // Its page may ask before the window is answered for.
    this.#start = start;
    this.#opening = this.#options.openWindow();
    try {
      const window = await this.#opening;
      const close = () => void window.close().catch(() => {});
      const end = lender.on('closed', close);
      window.on('closed', () => {
        end();
        this.#giveBack(lender);
      });
      if (lender.closed) close();
      return true;
    } catch (error) {
      this.#opening = null;
      this.#start = null;
      throw error;
    }
  }

  /** What the window's page begins with, also when it is loaded anew. */
  get start(): OverlayStart | null {
    return this.#start;
  }

  keep(text: string): void {
    if (this.#start) this.#start = { ...this.#start, text };
  }

  #giveBack(lender: WebWindow): void {
    const text = this.#start?.text ?? '';
    this.#opening = null;
    this.#start = null;
    if (text !== '' && !lender.closed) lender.push('amx:overlay:returned', { text });
  }
}
