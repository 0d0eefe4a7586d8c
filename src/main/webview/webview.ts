import type { KeyChord, KeyPress } from './page/keys.ts';

export type { KeyChord, KeyPress };

/**
 * Everything the program needs of the person's screen. `chromium/webView.ts` gives it through an installed
 * browser, `test/standins/recordingWebView.ts` for tests; nothing outside this folder knows which.
 */
export interface WebView {
  /** Resolves when the window is there and its page is on the way. */
  openWindow(options: WindowOptions): Promise<WebWindow>;
  /** The open windows, oldest first. */
  readonly windows: readonly WebWindow[];

  /** Names who answers the requests of every window's page; those that come before wait. */
  answerRequests(handler: RequestHandler): void;
  /** Names who serves the app's own addresses; requests that come before wait. */
  serveAddresses(handler: AddressHandler): void;

  /**
   * Shows a small window with a question and resolves with the index of the pressed button. Closing the window
   * presses the cancel button. Null when `signal` took the question away first.
   */
  askMessage(box: MessageBox, signal?: AbortSignal): Promise<number | null>;
  /** The chosen paths, or null when the person chose nothing. */
  chooseFiles(dialog: OpenDialog): Promise<readonly string[] | null>;
  /** Where to save, or null when the person chose nothing. Nothing is written, and an existing file may be there. */
  chooseSavePath(dialog: SaveDialog): Promise<string | null>;
  /** Whether notices can be shown now: they need an open window. */
  readonly canNotify: boolean;
  showNotice(notice: Notice): ShownNotice;

  /** Whether this web view has something that not every one has. Callers say so where it hasn't. */
  has(feature: DesktopFeature): boolean;
  /**
   * Hears that every window is gone for good without the person having closed them: the engine ended and could
   * not be started again, or ended twice within a minute.
   */
  onLost(listener: (reason: string) => void): () => void;
  /** Closes every window and ends the engine. */
  dispose(): Promise<void>;
}

/** What an app with a window engine of its own can have, and an installed browser hasn't. */
export type DesktopFeature =
  /** A menu bar of the app's own. */
  | 'application-menu'
  /** A place in the dock or task bar that can be given up while the app runs. */
  | 'dock-place'
  /** Keys that reach the app while another program is in front. */
  | 'global-keys'
  /** A window that can't be made smaller than a given size. */
  | 'minimum-size'
  /** Windows that stay above other programs and can show without taking the keyboard from them. */
  | 'overlay-windows';

export interface WindowOptions {
  /** A page on `app-page:`, or a `data:` page. The window can show this one page only. */
  readonly address: string;
  /** Shown until the page has a title of its own; windows of one title share their remembered size and place. */
  readonly title: string;
  /** For a window that the person has not sized yet. */
  readonly size?: WindowSize;
  /**
   * The text of a classic script that runs in the window's top document before any code of the page. It gets
   * its way to the program from `takePageHost` of `page/host.ts`. Without it the page reaches nothing.
   */
  readonly pageScript?: string;
}

export interface WindowSize {
  readonly width: number;
  readonly height: number;
}

/** In the screen's own units; a field that is left out stays as it is. */
export interface WindowBounds extends Partial<WindowSize> {
  readonly left?: number;
  readonly top?: number;
}

export interface WebWindow {
  /**
   * Sends one push to the page. Pushes and answers arrive once each, in the order they were sent. A page that
   * is being replaced misses what was sent before its successor began: a new page reads everything anew.
   */
  push(channel: string, payload: unknown): void;
  /** Resolves when the page has everything that was sent up to now, or has gone. */
  settled(): Promise<void>;
  /**
   * Which presses no document of this window may see; they are only reported. Replaces what was taken before, and
   * resolves when the page follows it.
   */
  takeKeys(keys: readonly KeyChord[] | 'all'): Promise<void>;
  on<Name extends keyof WindowEvents>(
    event: Name,
    listener: (detail: WindowEvents[Name]) => void,
  ): () => void;

  /** Whether the window has the keyboard. */
  readonly focused: boolean;
  /** The frame that has the keyboard inside the window, by its element's `name`; null for the page itself. */
  readonly focusedFrame: string | null;
  readonly closed: boolean;

  /** Restores the window when it is minimised and brings it to the front with the keyboard. */
  show(): Promise<void>;
  /** Loads the window's page anew, also after a crash. */
  reload(): Promise<void>;
  bounds(): Promise<Required<WindowBounds>>;
  setBounds(bounds: WindowBounds): Promise<void>;
  close(): Promise<void>;
}

export interface WindowEvents {
  /** The window got the keyboard. */
  readonly focus: undefined;
  readonly blur: undefined;
  /** The last event of a window, whoever closed it. */
  readonly closed: undefined;
  /** A document begins: the page's own, or one in a frame. */
  readonly document: FrameDetail;
  /** A key was pressed, also one that only repeats. Comes before whatever the document asks because of it. */
  readonly key: KeyDetail;
  /** A modifier key was let go, by its place on the keyboard. */
  readonly release: ReleaseDetail;
  /** The page's process ended. The window stays empty until `reload`. */
  readonly crashed: CrashDetail;
  /** The page tried to go to another address, by a link, a form or a script. It stays where it is. */
  readonly leave: AddressDetail;
  /** The page asked for a new window. None opens. */
  readonly open: AddressDetail;
}

export interface FrameDetail {
  /** The `name` of the frame's element; null for the page itself. */
  readonly frame: string | null;
}

export interface KeyDetail extends FrameDetail {
  readonly press: KeyPress;
  /** Whether `takeKeys` kept it from the document. */
  readonly taken: boolean;
  /** Whether it was pressed in a field that takes text. */
  readonly typed: boolean;
}

export interface ReleaseDetail extends FrameDetail {
  readonly code: string;
}

export interface CrashDetail {
  /** `ended` is an end without a fault, or one by a signal. */
  readonly reason: 'crashed' | 'out-of-memory' | 'abnormal-exit' | 'ended';
}

export interface AddressDetail {
  readonly address: string;
}

/** A thrown error reaches the page with its message and its name, and nothing else. */
export type RequestHandler = (request: PageRequest) => unknown;

export interface PageRequest {
  readonly window: WebWindow;
  readonly channel: string;
  /** As JSON carries them, with missing arguments kept missing. */
  readonly args: readonly unknown[];
}

/** Null is answered as not found. */
export type AddressHandler = (
  request: AddressRequest,
) => Promise<AddressAnswer | null> | AddressAnswer | null;

export interface AddressRequest {
  /** On one of the app's own schemes, such as `app-frame://lib/boot.mjs`. */
  readonly address: string;
  readonly method: string;
  /** By their names in lower case. */
  readonly headers: Readonly<Record<string, string>>;
  /** Without the content of uploaded files. */
  readonly body?: string;
}

export interface AddressAnswer {
  /** 200 when left out. */
  readonly status?: number;
  /**
   * Names in any case. Policies and the body of a document or style sheet name the app's own schemes: they are
   * translated on the way, with the hash of an import map in its policy.
   */
  readonly headers: Readonly<Record<string, string>>;
  readonly body: string | Uint8Array;
  /** Called once the engine has all of it. Until then it is on its way, which needs this program's thread. */
  readonly taken?: () => void;
}

export interface MessageBox {
  readonly type: 'info' | 'warning' | 'error' | 'question';
  readonly title: string;
  readonly message: string;
  readonly detail?: string;
  /** With none, one button closes the box. */
  readonly buttons?: readonly string[];
  /** The index of the button that Enter presses; the first when left out. */
  readonly defaultButton?: number;
  /** The index of the button that Escape presses; the first when left out. */
  readonly cancelButton?: number;
}

export interface OpenDialog {
  readonly kind: 'file' | 'files' | 'folder';
  readonly title: string;
  /** The folder to begin in. */
  readonly startAt?: string;
  /** The window that asks, if one does. */
  readonly owner?: WebWindow;
}

export interface SaveDialog {
  readonly title: string;
  /** The file name to propose. */
  readonly name: string;
  readonly filter?: { readonly name: string; readonly extensions: readonly string[] };
}

export interface Notice {
  readonly title: string;
  readonly body: string;
  readonly onClick?: () => void;
  /** Called once when the notice has gone, also after a click. */
  readonly onClose?: () => void;
}

export interface ShownNotice {
  close(): void;
}
