import { failureWords } from '../common/failureWords.ts';
import type { ShellStore } from '../state/shellStore.ts';
import { shownEntry } from '../state/stack/stack.ts';

/** Opens the cards in a window of their own, at the shown one, and lends it the words of the main message. */
export async function openCardsWindow(store: ShellStore): Promise<void> {
  const state = store.getState();
  const text = state.inputText;
  try {
    const { lent } = await ambrovex.overlay.open({ cardId: shownEntry(state)?.id ?? null, text });
    const { inputText, setInputText } = store.getState();
    if (lent && inputText.startsWith(text)) setInputText(inputText.slice(text.length));
  } catch (error) {
    state.showComposerNotice({ kind: 'refused', words: failureWords(error) });
  }
}

/** Takes lent words back, in front of what has been written since. */
export function takeLentWords(store: ShellStore): void {
  ambrovex.overlay.onReturned(({ text }) => {
    const { inputText, setInputText } = store.getState();
    setInputText(inputText === '' ? text : `${text}\n${inputText}`);
  });
}
