import {
  type ClipboardEvent,
  type KeyboardEvent,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import type { TaskBrowserFact, TaskBrowserFrame } from '../../../shared/browser/taskBrowser.ts';
import {
  taskBrowserNoPicture,
  taskBrowserNotWatching,
  taskBrowserPage,
} from '../../../shared/i18n/messages.ts';
import { ignored } from '../common/ignored.ts';
import { takeEscape } from '../frameRealm/escapeInFrame.ts';
import { isView } from '../state/home/place.ts';
import { useShellStore } from '../state/shell.ts';
import { PagePointing } from './PagePointing.tsx';
import { inputSender, keyInput, modifiersOf, pagePoint, pageSizeIn, pointerInput } from './pageInput.ts';

/** While somebody drags the window's edge, its page stays as it is. */
const SIZE_SETTLES_MS = 200;

export interface PageScreenProps {
  readonly taskId: string;
  readonly fact: Extract<TaskBrowserFact, { state: 'open' }>;
  readonly frame: TaskBrowserFrame | undefined;
  readonly isWatching: boolean;
  /** The page at its own size, to be scrolled; else as large as there is room. */
  readonly isActual: boolean;
  /** The captain has the page, and what they do on it happens there. */
  readonly isMine: boolean;
  readonly isPointing: boolean;
  readonly onPointed: () => void;
}

/** A task's page as it looks now. */
export function PageScreen({
  taskId,
  fact,
  frame,
  isWatching,
  isActual,
  isMine,
  isPointing,
  onPointed,
}: PageScreenProps) {
  const room = useRef<HTMLDivElement>(null);
  const computer = useShellStore(({ thisMac }) => (isView(thisMac) ? thisMac.name : ''));
  const scale = useScale(room, frame, isActual);
  useOwnSize(room, taskId, isMine && !isActual);
  if (!frame) {
    return (
      <div ref={room} className="task-browser-screen" data-browser-screen>
        <p className="task-browser-empty">
          {isWatching ? taskBrowserNoPicture() : taskBrowserNotWatching({ computer })}
        </p>
      </div>
    );
  }
  const source = `data:image/jpeg;base64,${frame.picture}`;
  const size = { width: frame.width * scale, height: frame.height * scale };
  return (
    <div ref={room} className="task-browser-screen" data-browser-screen data-actual={isActual}>
      <div className="task-browser-sheet" style={size}>
        <img src={source} alt="" draggable={false} data-browser-picture />
        {isPointing ? (
          <PagePointing key={fact.url} taskId={taskId} frame={frame} onDone={onPointed} />
        ) : (
          <PageHands taskId={taskId} fact={fact} frame={frame} isMine={isMine} />
        )}
      </div>
    </div>
  );
}

type PageHandsProps = Pick<PageScreenProps, 'taskId' | 'fact' | 'isMine'> & {
  readonly frame: TaskBrowserFrame;
};

/** Lies over the page, and takes what the captain does on it. While they only watch, nothing of that reaches it. */
function PageHands({ taskId, fact, frame, isMine }: PageHandsProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  const { session, generation } = fact;
  const send = useMemo(
    () => inputSender((inputs) => ambrovex.browser.input(taskId, { session, generation }, inputs)),
    [taskId, session, generation],
  );
  useEffect(() => {
    if (!isMine) return;
    field.current?.focus({ preventScroll: true });
    // Escape is the page's, for as long as the focus is on it.
    return takeEscape((pressedOn) => pressedOn === field.current && isEscapeSent(send));
  }, [isMine, send]);
  const at = (event: { readonly clientX: number; readonly clientY: number }) =>
    pagePoint(event, field.current?.getBoundingClientRect() ?? new DOMRect(), frame);
  const onKey = (type: 'down' | 'up') => (event: KeyboardEvent) => {
    const { nativeEvent } = event;
    // What an input method composes comes as a whole, and so does what is pasted.
    const isPaste = (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'v';
    if (!isMine || nativeEvent.isComposing || event.key === 'Process' || isPaste) return;
    event.preventDefault();
    send(keyInput(type, nativeEvent));
  };
  const onPaste = (event: ClipboardEvent) => {
    event.preventDefault();
    const text = event.clipboardData.getData('text/plain').slice(0, 100_000);
    if (isMine && text !== '') send({ kind: 'text', text });
  };
  return (
    <textarea
      ref={field}
      className="task-browser-hands"
      aria-label={`${taskBrowserPage()}: ${fact.title || fact.site}`}
      readOnly={!isMine}
      value=""
      onChange={() => {}}
      spellCheck={false}
      data-browser-page
      data-mine={isMine || undefined}
      onKeyDown={onKey('down')}
      onKeyUp={onKey('up')}
      onPaste={onPaste}
      onCompositionEnd={({ data, currentTarget }) => {
        currentTarget.value = '';
        if (isMine && data !== '') send({ kind: 'text', text: data });
      }}
      onPointerDown={(event) => {
        if (!isMine) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        send(pointerInput('move', event, at(event)));
      }}
      onMouseDown={(event) => {
        if (!isMine) return;
        event.preventDefault();
        field.current?.focus({ preventScroll: true });
        send(pointerInput('down', event, at(event)));
      }}
      onMouseUp={(event) => {
        if (isMine) send(pointerInput('up', event, at(event)));
      }}
      onMouseMove={(event) => {
        if (isMine) send(pointerInput('move', event, at(event)));
      }}
      onContextMenu={(event) => event.preventDefault()}
      onWheel={(event) => {
        const { deltaX, deltaY } = event;
        if (isMine) send({ kind: 'wheel', ...at(event), deltaX, deltaY, modifiers: modifiersOf(event) });
      }}
    />
  );
}

function isEscapeSent(send: ReturnType<typeof inputSender>): true {
  // Its end comes like that of any other key.
  send(keyInput('down', { key: 'Escape', code: 'Escape', keyCode: 27, ...NO_MODIFIERS }));
  return true;
}

const NO_MODIFIERS = { altKey: false, ctrlKey: false, metaKey: false, shiftKey: false };

/** A page in the captain's hands fills the room that it is shown in. One that they only watch stays as it is. */
function useOwnSize(room: { readonly current: HTMLElement | null }, taskId: string, isFitted: boolean): void {
  useEffect(() => {
    const element = room.current;
    if (!element || !isFitted) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const fit = () => {
      const size = pageSizeIn(element.clientWidth, element.clientHeight);
      if (size) ambrovex.browser.size(taskId, size).catch(ignored);
    };
    const sizes = new ResizeObserver(() => {
      clearTimeout(timer);
      timer = setTimeout(fit, SIZE_SETTLES_MS);
    });
    sizes.observe(element);
    return () => {
      clearTimeout(timer);
      sizes.disconnect();
    };
  }, [room, taskId, isFitted]);
}

/** How much smaller than itself a page is drawn so that the room holds it. */
function useScale(
  room: { readonly current: HTMLElement | null },
  frame: TaskBrowserFrame | undefined,
  isActual: boolean,
): number {
  const [fit, setFit] = useState(1);
  const { width = 1, height = 1 } = frame ?? {};
  useLayoutEffect(() => {
    const element = room.current;
    if (!element) return;
    const measure = () => setFit(Math.min(1, element.clientWidth / width, element.clientHeight / height));
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [room, width, height]);
  return isActual ? 1 : fit;
}
