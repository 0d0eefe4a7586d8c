import { TYPING_CONTROL_SELECTOR } from '../../../../shared/keyboard/typing.ts';

/** Whether the person is typing in the shown card. What a card's own frame is doing can't be seen: it counts as typing. */
export function typingInShownCard(): boolean {
  if (typeof document === 'undefined') return false;
  const focused = document.activeElement;
  if (!focused?.closest('[data-window-region="card"]')) return false;
  return (
    focused instanceof HTMLIFrameElement ||
    (focused instanceof HTMLElement && focused.isContentEditable) ||
    focused.matches(TYPING_CONTROL_SELECTOR)
  );
}
