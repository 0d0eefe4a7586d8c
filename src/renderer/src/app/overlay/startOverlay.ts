import { ignored } from '../../common/ignored.ts';
import type { ShellStore } from '../../state/shellStore.ts';

/** Begins with the card and the words of the window that opened this one, and lets the program keep the words from then on. */
export async function startOverlay(store: ShellStore): Promise<void> {
  const { cardId, lent } = await ambrovex.overlay.start();
  if (lent) store.getState().setInputText(lent.text);
  let sought = cardId;
  let kept = store.getState().inputText;
  const follow = () => {
    const { cards, inputText, view, focusCard, setView } = store.getState();
    // A card can lead to Settings, which the main window has.
    if (view !== 'home') setView('home');
    if (inputText !== kept) {
      kept = inputText;
      ambrovex.overlay.keep(inputText).catch(ignored);
    }
    const found = cards.find(({ id }) => id === sought);
    if (!found) return;
    sought = null;
    focusCard(found.id);
  };
  store.subscribe(follow);
  follow();
}
