import {
  TASK_BROWSER_PAGE,
  type TaskBrowserFrame,
  type TaskBrowserInput,
  type TaskBrowserSize,
  taskBrowserSizeSchema,
} from '../../../shared/browser/taskBrowser.ts';

interface Modified {
  readonly altKey: boolean;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
  readonly shiftKey: boolean;
}

const BUTTONS = ['left', 'middle', 'right'] as const;

/** Where on the page a place of its picture is, whatever size that is drawn at. */
export function pagePoint(
  { clientX, clientY }: { readonly clientX: number; readonly clientY: number },
  picture: Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>,
  { width, height }: Pick<TaskBrowserFrame, 'width' | 'height'>,
): { readonly x: number; readonly y: number } {
  return {
    x: Math.round(((clientX - picture.left) / (picture.width || 1)) * width),
    y: Math.round(((clientY - picture.top) / (picture.height || 1)) * height),
  };
}

/** The size at which a page fills a room. It is never narrower than it opens: a narrow room shows it smaller. */
export function pageSizeIn(width: number, height: number): TaskBrowserSize | undefined {
  if (width <= 0 || height <= 0) return undefined;
  const scale = Math.min(1, width / TASK_BROWSER_PAGE.width);
  const size = { width: Math.round(width / scale), height: Math.round(height / scale) };
  return taskBrowserSizeSchema.safeParse(size).data;
}

export function pointerInput(
  type: 'down' | 'up' | 'move',
  event: Modified & { readonly button: number; readonly detail: number },
  point: { readonly x: number; readonly y: number },
): TaskBrowserInput {
  const button = type === 'move' ? 'none' : (BUTTONS[event.button] ?? 'none');
  const clickCount = type === 'move' ? 0 : Math.min(3, Math.max(1, event.detail));
  return { kind: 'pointer', type, ...point, button, clickCount, modifiers: modifiersOf(event) };
}

/** A key as the page gets it. What it types goes along with the press. */
export function keyInput(
  type: 'down' | 'up',
  event: Modified & { readonly key: string; readonly code: string; readonly keyCode: number },
): TaskBrowserInput {
  const { key, code, keyCode } = event;
  const isTyped = type === 'down' && !event.ctrlKey && !event.metaKey;
  const text = key === 'Enter' ? '\r' : [...key].length === 1 ? key : undefined;
  return {
    kind: 'key',
    ...{ type, key: key.slice(0, 40), code: code.slice(0, 40), keyCode: Math.min(255, keyCode) },
    ...(isTyped && text !== undefined && { text }),
    modifiers: modifiersOf(event),
  };
}

/** The bits by which the page's browser knows them. */
export function modifiersOf({ altKey, ctrlKey, metaKey, shiftKey }: Modified): number {
  return (altKey ? 1 : 0) + (ctrlKey ? 2 : 0) + (metaKey ? 4 : 0) + (shiftKey ? 8 : 0);
}

/** Sends inputs in their order, and those that come while some are on their way together. */
export function inputSender(
  send: (inputs: TaskBrowserInput[]) => Promise<unknown>,
): (input: TaskBrowserInput) => void {
  let waiting: TaskBrowserInput[] = [];
  let isSending = false;
  const flush = async () => {
    isSending = true;
    while (waiting.length > 0) {
      const inputs = waiting.slice(0, 200);
      waiting = waiting.slice(200);
      await send(inputs).catch(() => {});
    }
    isSending = false;
  };
  return (input) => {
    const last = waiting.at(-1);
    // Of the ways that a pointer took meanwhile only its end counts.
    if (isMove(input) && last && isMove(last)) waiting.pop();
    waiting.push(input);
    if (!isSending) void flush();
  };
}

function isMove(input: TaskBrowserInput): boolean {
  return input.kind === 'pointer' && input.type === 'move';
}
