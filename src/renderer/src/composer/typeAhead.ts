import { TYPING_CONTROL_SELECTOR } from '../../../shared/keyboard/typing.ts';
import { isComposing } from '../design/index.ts';
import type { ShellStore } from '../state/shellStore.ts';
import { mainField } from './mainDestination.ts';

/** The way to the message may take a while on a busy computer. */
const WAIT_MS = 5_000;

let end: (() => void) | undefined;

/**
 * Keeps what is typed from now on until the main message has the focus, and puts it there: it was never meant for what
 * still has the focus, where it would run commands. Gives up by itself after `limit`; the words stand in the message
 * all the same.
 */
export function typeAhead(store: ShellStore, limit: number | null = WAIT_MS): void {
  if (end || document.activeElement === mainField()) return;
  const page = new AbortController();
  let typed = '';
  const finish = () => {
    page.abort();
    clearTimeout(timer);
    end = undefined;
    if (typed !== '') write(typed, store);
  };
  const timer = limit === null ? undefined : setTimeout(finish, limit);
  const hear = (event: KeyboardEvent) => {
    if (event.defaultPrevented || isComposing(event)) return;
    // Another field has come between.
    if (document.activeElement?.matches(TYPING_CONTROL_SELECTOR)) return finish();
    const next = withKey(typed, event);
    if (next === undefined) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    typed = next;
  };
  const arrive = ({ target }: FocusEvent) => {
    if (target === mainField()) finish();
  };
  addEventListener('keydown', hear, { capture: true, signal: page.signal });
  addEventListener('focusin', arrive, { signal: page.signal });
  end = finish;
}

/** Lets the keys go where the focus is: the message takes no words now. */
export function endTypeAhead(): void {
  end?.();
}

/** What is typed once a key has been pressed; nothing for a key that types nothing. */
function withKey(typed: string, event: KeyboardEvent): string | undefined {
  const { key, ctrlKey, metaKey, altKey, repeat } = event;
  if ((ctrlKey || metaKey || altKey) && !event.getModifierState('AltGraph')) return undefined;
  if (key === 'Backspace') return typed.slice(0, -1);
  if (key !== 'Enter' && key.length !== 1) return undefined;
  // The key that led here may still be held.
  if (repeat && typed === '') return typed;
  return typed + (key === 'Enter' ? '\n' : key);
}

/** Types the words at the caret. A line's end was meant to send. */
function write(typed: string, { getState }: ShellStore): void {
  const lines = typed.split('\n');
  for (const [place, line] of lines.entries()) {
    const { inputText, inputCaret, setInputText, submit } = getState();
    const before = inputText.slice(0, inputCaret) + line;
    setInputText(before + inputText.slice(inputCaret), before.length);
    if (place < lines.length - 1) void submit();
  }
}
