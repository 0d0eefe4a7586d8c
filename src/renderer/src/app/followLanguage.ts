import {
  chosenLanguage,
  currentLanguage,
  languageDirection,
  setComputerLocale,
  setCurrentLanguage,
} from '../../../shared/i18n/language.ts';
import type { ShellStore } from '../state/shellStore.ts';

/** Speaks the language that the person chose, else the computer's. Everything drawn then is drawn anew in it. */
export function followLanguage(store: ShellStore, root: HTMLElement = document.documentElement): () => void {
  const speak = () => {
    setCurrentLanguage(chosenLanguage(store.getState().appearance.language, navigator.languages));
    root.lang = currentLanguage();
    root.dir = languageDirection(currentLanguage());
  };
  setComputerLocale(navigator.language);
  speak();
  return store.subscribe(({ appearance }, before) => {
    if (appearance.language !== before.appearance.language) speak();
  });
}
