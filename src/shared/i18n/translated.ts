import { languageDirection } from './catalogLanguages.ts';
import { currentLanguage } from './currentLanguage.ts';
import type { Translation } from './generated/translations.js';

const translations = new Map<string, Translation>();

/** Gives messages the words of one more language. */
export function learnTranslation(language: string, words: Translation): void {
  translations.set(language, words);
}

/** A message's words in the current language, where it has them. */
export function translated(message: string, fills?: object): string | undefined {
  return translations.get(currentLanguage())?.[message]?.(fills);
}

const LEFT_TO_RIGHT = '\u2066';
const END_DIRECTION = '\u2069';

/** English where a translation is missing, which keeps its own direction among words that run the other way. */
export function untranslated(english: string): string {
  return languageDirection(currentLanguage()) === 'rtl' ? LEFT_TO_RIGHT + english + END_DIRECTION : english;
}
