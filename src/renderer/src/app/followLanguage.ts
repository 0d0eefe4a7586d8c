import { newestAnswer } from '../../../shared/common/newestAnswer.ts';
import { languageDirection, setComputerLocale, setCurrentLanguage } from '../../../shared/i18n/language.ts';
import { loadLanguage } from '../../../shared/i18n/speakLanguage.ts';
import { LOCALE_HERE, languageHere } from '../common/languageHere.ts';
import type { ShellStore } from '../state/shellStore.ts';

/**
 * Speaks the language that the person chose, else the computer's, and resolves once it does. Everything drawn then is
 * drawn anew in each next one.
 */
export async function followLanguage(
  store: ShellStore,
  root: HTMLElement = document.documentElement,
): Promise<void> {
  const newest = newestAnswer();
  const speak = async () => {
    const counts = newest.begin();
    const language = languageHere(store.getState().appearance.language);
    await loadLanguage(language);
    if (!counts()) return;
    setCurrentLanguage(language);
    root.lang = language;
    root.dir = languageDirection(language);
  };
  setComputerLocale(LOCALE_HERE);
  store.subscribe(({ appearance }, before) => {
    if (appearance.language !== before.appearance.language) void speak();
  });
  await speak();
}
