import type { MoveProgress } from '../../core/folderMove/folderMove.ts';
import { currentLanguage } from '../../shared/i18n/currentLanguage.ts';
import type { AddressAnswer, WebView, WebWindow } from '../webview/webview.ts';
import {
  actionOf,
  type HandOverAction,
  type HandOverView,
  handOverPage,
  LIVE_PART,
  liveBody,
} from './handOverPage.ts';
import type { HandOverNames } from './handOverWords.ts';

const PAGE = 'app-page://hand-over/';
const SIZE = { width: 680, height: 500 } as const;

/** The small window that shows the one-time move and takes the person's choices, before any window of the app opens. */
export class MoveWindow {
  readonly #webView: Pick<WebView, 'openWindow'>;
  readonly #names: HandOverNames;
  readonly #now: () => number;
  #view: HandOverView = { kind: 'stopping' };
  #window: WebWindow | undefined;
  /** Drawings never overtake one another. */
  #drawn: Promise<void> = Promise.resolve();
  #begunAt: number | undefined;
  #stepBegunAt = 0;
  #choice = Promise.withResolvers<HandOverAction>();

  constructor(
    webView: Pick<WebView, 'openWindow' | 'serveAddresses'>,
    names: HandOverNames,
    now: () => number = () => performance.now(),
  ) {
    this.#webView = webView;
    this.#names = names;
    this.#now = now;
    webView.serveAddresses(({ address }) => this.#serve(address));
  }

  /** Draws a whole page, and forgets what was pressed on the one before. */
  show(view: HandOverView): Promise<void> {
    this.#view = view;
    this.#choice = Promise.withResolvers();
    this.#drawn = this.#drawn.catch(() => {}).then(() => this.#draw());
    return this.#drawn;
  }

  /** Shows what nobody waits for. All may be over before the window is there, which then needn't open. */
  announce(view: HandOverView): void {
    this.show(view).catch(() => {});
  }

  /** What the person presses on the page that shows now. Closing the window quits. */
  get choice(): Promise<HandOverAction> {
    return this.#choice.promise;
  }

  /** The page that shows a move already takes in by itself what changes. */
  progress(update: MoveProgress): void {
    const now = this.#now();
    this.#begunAt ??= now;
    const before = this.#view.kind === 'working' ? this.#view : undefined;
    if (before?.progress.phase !== update.phase) this.#stepBegunAt = now;
    const counted = update.counted ?? before?.progress.counted;
    const progress = { ...update, ...(counted !== undefined && { counted }) };
    const clock = { elapsedMs: now - this.#begunAt, stepElapsedMs: now - this.#stepBegunAt };
    const view = { kind: 'working', progress, clock, isQuitting: before?.isQuitting ?? false } as const;
    if (before) this.#view = view;
    else this.announce(view);
  }

  /** Says that the move is stopping. */
  quitting(): void {
    if (this.#view.kind === 'working') this.#view = { ...this.#view, isQuitting: true };
  }

  #serve(address: string): AddressAnswer | null {
    if (!address.startsWith(PAGE)) return null;
    const isLive = address === PAGE + LIVE_PART;
    if (isLive && this.#view.kind !== 'working') return null;
    const body =
      isLive && this.#view.kind === 'working'
        ? liveBody(this.#view, this.#names)
        : handOverPage(this.#view, this.#names, currentLanguage());
    return { headers: { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' }, body };
  }

  async #draw(): Promise<void> {
    if (this.#window?.closed) return this.#choice.resolve('quit');
    if (this.#window) return this.#window.reload();
    const window = await this.#webView.openWindow({ address: PAGE, title: this.#names.to, size: SIZE });
    this.#window = window;
    window.on('leave', ({ address }) => {
      const action = actionOf(address);
      if (action) this.#choice.resolve(action);
    });
    window.on('closed', () => this.#choice.resolve('quit'));
  }
}
