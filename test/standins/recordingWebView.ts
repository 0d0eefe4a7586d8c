import type {
  AddressAnswer,
  AddressHandler,
  AddressRequest,
  KeyChord,
  MessageBox,
  Notice,
  OpenDialog,
  RequestHandler,
  SaveDialog,
  ShownNotice,
  WebView,
  WebWindow,
  WindowBounds,
  WindowEvents,
  WindowOptions,
} from '../../src/main/webview/webview.ts';
import { WindowListeners } from '../../src/main/webview/windowListeners.ts';

/** How the person of a test answers. Nothing is chosen until a test says otherwise. */
export interface RecordedPerson {
  message(box: MessageBox): number | null | Promise<number | null>;
  files(dialog: OpenDialog): readonly string[] | null;
  savePath(dialog: SaveDialog): string | null;
}

/** A notice that is on the screen. */
export interface RecordedNotice {
  readonly notice: Notice;
  click(): void;
  close(): void;
}

/** A web view without a screen: it keeps what the program did, and a test plays the pages and the person. */
export class RecordingWebView implements WebView {
  readonly windows: RecordingWindow[] = [];
  readonly person: RecordedPerson = { message: () => null, files: () => null, savePath: () => null };
  readonly messages: MessageBox[] = [];
  /** Those that neither the program nor the person took away. */
  readonly notices = new Set<RecordedNotice>();
  disposed = false;
  readonly #requestHandler = Promise.withResolvers<RequestHandler>();
  readonly #addressHandler = Promise.withResolvers<AddressHandler>();
  readonly #lostListeners = new Set<(reason: string) => void>();

  get canNotify(): boolean {
    return this.windows.length > 0;
  }

  async openWindow(options: WindowOptions): Promise<RecordingWindow> {
    const window = new RecordingWindow(options);
    this.windows.push(window);
    window.on('closed', () => this.windows.splice(this.windows.indexOf(window), 1));
    return window;
  }

  answerRequests(handler: RequestHandler): void {
    this.#requestHandler.resolve(handler);
  }

  serveAddresses(handler: AddressHandler): void {
    this.#addressHandler.resolve(handler);
  }

  async askMessage(box: MessageBox, signal?: AbortSignal): Promise<number | null> {
    if (signal?.aborted) return null;
    this.messages.push(box);
    const withdrawn = new Promise<null>((resolve) =>
      signal?.addEventListener('abort', () => resolve(null), { once: true }),
    );
    return Promise.race([this.person.message(box), withdrawn]);
  }

  async chooseFiles(dialog: OpenDialog): Promise<readonly string[] | null> {
    return this.person.files(dialog);
  }

  async chooseSavePath(dialog: SaveDialog): Promise<string | null> {
    return this.person.savePath(dialog);
  }

  showNotice(notice: Notice): ShownNotice {
    const close = () => {
      if (this.notices.delete(shown)) notice.onClose?.();
    };
    const click = () => {
      notice.onClick?.();
      close();
    };
    const shown: RecordedNotice = { notice, click, close };
    this.notices.add(shown);
    return { close };
  }

  has(): boolean {
    return false;
  }

  onLost(listener: (reason: string) => void): () => void {
    this.#lostListeners.add(listener);
    return () => this.#lostListeners.delete(listener);
  }

  async dispose(): Promise<void> {
    this.disposed = true;
    for (const window of [...this.windows]) await window.close();
  }

  /** Sends a request as a window's page does; values pass through JSON on both ways. */
  async request(window: RecordingWindow, channel: string, ...args: readonly unknown[]): Promise<unknown> {
    const handler = await this.#requestHandler.promise;
    return throughJson(await handler({ window, channel, args: args.map(throughJson) }));
  }

  /** Loads an own address as a document does. */
  async load(address: string, request: Partial<AddressRequest> = {}): Promise<AddressAnswer | null> {
    const serve = await this.#addressHandler.promise;
    const answer = await serve({ method: 'GET', headers: {}, ...request, address });
    answer?.taken?.();
    return answer;
  }

  /** Loses every window, as when the engine can't go on. */
  lose(reason: string): void {
    for (const window of [...this.windows]) window.end();
    for (const listener of this.#lostListeners) listener(reason);
  }
}

/** One window of a `RecordingWebView`. */
export class RecordingWindow implements WebWindow {
  focused = false;
  focusedFrame: string | null = null;
  closed = false;
  readonly options: WindowOptions;
  readonly pushes: { readonly channel: string; readonly payload: unknown }[] = [];
  /** The keys that are taken now. */
  keys: readonly KeyChord[] | 'all' = [];
  reloads = 0;
  place: Required<WindowBounds>;
  readonly #listeners = new WindowListeners();

  constructor(options: WindowOptions) {
    this.options = options;
    this.place = { left: 0, top: 0, width: 1280, height: 800, ...options.size };
  }

  push(channel: string, payload: unknown): void {
    this.pushes.push({ channel, payload: throughJson(payload) });
  }

  async settled(): Promise<void> {}

  async takeKeys(keys: readonly KeyChord[] | 'all'): Promise<void> {
    this.keys = keys;
  }

  on<Name extends keyof WindowEvents>(
    event: Name,
    listener: (detail: WindowEvents[Name]) => void,
  ): () => void {
    return this.#listeners.on(event, listener);
  }

  /** Makes something happen in the window. Its focus and its end have ways of their own. */
  tell<Name extends Exclude<keyof WindowEvents, 'focus' | 'blur' | 'closed'>>(
    event: Name,
    detail: WindowEvents[Name],
  ): void {
    this.#listeners.tell(event, detail);
  }

  /** Gives the keyboard to the window's page, or to one of its frames. */
  focus(frame: string | null = null): void {
    this.focusedFrame = frame;
    if (this.focused) return;
    this.focused = true;
    this.#listeners.tell('focus', undefined);
  }

  blur(): void {
    if (!this.focused) return;
    this.focused = false;
    this.#listeners.tell('blur', undefined);
  }

  end(): void {
    if (this.closed) return;
    this.blur();
    this.closed = true;
    this.#listeners.tell('closed', undefined);
  }

  async show(): Promise<void> {
    this.focus();
  }

  async reload(): Promise<void> {
    this.reloads += 1;
    this.#listeners.tell('document', { frame: null });
  }

  async bounds(): Promise<Required<WindowBounds>> {
    return this.place;
  }

  async setBounds(bounds: WindowBounds): Promise<void> {
    this.place = { ...this.place, ...bounds };
  }

  async close(): Promise<void> {
    this.end();
  }
}

function throughJson(value: unknown): unknown {
  return value === undefined ? undefined : JSON.parse(JSON.stringify(value));
}
