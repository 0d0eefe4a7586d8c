import type { KeyChord, KeyPress } from './keys.ts';

/** What a document's watcher tells the program, each as JSON. */
export type WatchMessage = WatchedMoment & {
  /** The name of the frame that the document is in; null for the window's page. */
  readonly frame: string | null;
};

type WatchedMoment =
  | { readonly type: 'document'; readonly focused: boolean; readonly address: string }
  | { readonly type: 'focus'; readonly focused: boolean }
  | {
      readonly type: 'key';
      readonly press: KeyPress;
      readonly taken: boolean;
      /** It was pressed in a field that takes text. */
      readonly typed: boolean;
    }
  /** A modifier was let go. */
  | { readonly type: 'release'; readonly code: string }
  | { readonly type: 'open'; readonly address: string };

interface WatchedEvent {
  readonly isTrusted: boolean;
  readonly defaultPrevented: boolean;
  readonly target: WatchedElement | null;
  preventDefault(): void;
  stopImmediatePropagation(): void;
}

interface WatchedKey extends WatchedEvent {
  readonly key: string;
  readonly code: string;
  readonly metaKey: boolean;
  readonly ctrlKey: boolean;
  readonly altKey: boolean;
  readonly shiftKey: boolean;
  readonly repeat: boolean;
  readonly isComposing: boolean;
}

interface WatchedClick extends WatchedEvent {
  readonly button: number;
  readonly metaKey: boolean;
  readonly ctrlKey: boolean;
  readonly shiftKey: boolean;
}

interface WatchedWheel extends WatchedEvent {
  readonly ctrlKey: boolean;
}

interface WatchedDrag extends WatchedEvent {
  readonly dataTransfer: { readonly types: readonly string[]; dropEffect: string } | null;
}

interface WatchedElement {
  readonly isContentEditable?: boolean;
  matches?(selector: string): boolean;
  closest?(selector: string): { readonly href: string; readonly target: string } | null;
}

interface Events {
  readonly auxclick: WatchedClick;
  readonly blur: WatchedEvent;
  readonly click: WatchedClick;
  readonly contextmenu: WatchedEvent;
  readonly dragover: WatchedDrag;
  readonly drop: WatchedDrag;
  readonly focus: WatchedEvent;
  readonly keydown: WatchedKey;
  readonly keyup: WatchedKey;
  readonly wheel: WatchedWheel;
}

interface WatchedPage {
  readonly top: unknown;
  readonly name: string;
  readonly location: { readonly href: string };
  readonly document: { hasFocus(): boolean };
  getSelection(): { readonly isCollapsed: boolean } | null;
  /** Set by the first run in a document: takes the keys of the later ones. */
  takeKeys?: (keys: readonly KeyChord[] | 'all') => void;
  addEventListener<Type extends keyof Events>(
    type: Type,
    listener: (event: Events[Type]) => void,
    options?: { readonly capture?: true; readonly passive?: false },
  ): void;
}

/**
 * Stands between the person and one document, in a world of its own that the document's scripts can't reach:
 * takes keys, and keeps the browser from acting like a browser. Run again in the same document it only changes
 * the keys to take. Stands alone: its text is run in the document, so it reads nothing but its arguments.
 */
export function watchDocument(
  page: WatchedPage,
  send: (message: string) => void,
  isTaken: (press: KeyPress, keys: readonly KeyChord[]) => boolean,
  firstKeys: readonly KeyChord[] | 'all',
  isMac: boolean,
  typingControls: string,
): void {
  if (page.takeKeys) {
    page.takeKeys(firstKeys);
    return;
  }
  let keys = firstKeys;
  page.takeKeys = (newKeys) => {
    keys = newKeys;
  };
  const isTop = page.top === page;
  const frame = isTop ? null : page.name;
  const tell = (moment: WatchedMoment) => send(JSON.stringify({ ...moment, frame }));
  tell({ type: 'document', focused: page.document.hasFocus(), address: page.location.href });
  page.addEventListener('focus', () => tell({ type: 'focus', focused: true }));
  page.addEventListener('blur', () => tell({ type: 'focus', focused: false }));

  /** Whether a browser window would act on the press. Keys that edit text, close the window or quit stay. */
  const isBrowserKey = ({ key, code, meta, ctrl, alt, shift }: KeyPress) => {
    if (/^F(?:1|3|5|7|12)$/.test(key)) return true;
    if (shift && (key === 'Escape' || (key === 'Delete' && ctrl))) return true;
    if (key.length > 1 || alt || !(isMac ? meta : ctrl)) return false;
    const kept = shift ? 'zv' : isMac ? 'acvxzhmqw' : 'acvxyzw';
    // Without Latin letters on the keyboard, the place of a key says what it does.
    const letter = key > '~' ? code.replace('Key', '') : key;
    return !kept.includes(letter.toLowerCase());
  };
  page.addEventListener(
    'keydown',
    (event) => {
      if (!event.isTrusted) return;
      const press = {
        key: event.key,
        code: event.code,
        meta: event.metaKey,
        ctrl: event.ctrlKey,
        alt: event.altKey,
        shift: event.shiftKey,
        repeat: event.repeat,
        composing: event.isComposing,
      };
      const taken = keys === 'all' || isTaken(press, keys);
      if (taken) event.stopImmediatePropagation();
      if (taken || isBrowserKey(press)) event.preventDefault();
      const field = event.target;
      const typed = field?.isContentEditable === true || field?.matches?.(typingControls) === true;
      tell({ type: 'key', press, taken, typed });
    },
    { capture: true },
  );

  page.addEventListener(
    'keyup',
    ({ isTrusted, code }) => {
      if (isTrusted && /^(?:Alt|Control|Meta|Shift)/.test(code)) tell({ type: 'release', code });
    },
    { capture: true },
  );

  // The browser would enlarge the page and remember it, past the app's own sizes.
  page.addEventListener('wheel', (event) => event.ctrlKey && event.preventDefault(), { passive: false });

  const keepInWindow = (event: WatchedClick) => {
    const link = event.target?.closest?.('a[href], area[href]');
    if (event.defaultPrevented || !link || event.button > 1) return;
    const elsewhere = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    if (!elsewhere && /^(?:|_self|_top|_parent)$/i.test(link.target)) return;
    event.preventDefault();
    if (isTop) tell({ type: 'open', address: link.href });
  };
  page.addEventListener('click', keepInWindow);
  page.addEventListener('auxclick', keepInWindow);

  // The browser would open a file that nobody takes.
  const refuseFiles = (event: WatchedDrag) => {
    if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return;
    if (event.target?.closest?.('input[type=file]')) return;
    event.dataTransfer.dropEffect = 'none';
    event.preventDefault();
  };
  page.addEventListener('dragover', refuseFiles);
  page.addEventListener('drop', refuseFiles);

  // The browser's own menu helps with words and nothing else.
  page.addEventListener('contextmenu', (event) => {
    const editable = event.target?.closest?.('input, textarea, [contenteditable]');
    if (!editable && page.getSelection()?.isCollapsed !== false) event.preventDefault();
  });
}
