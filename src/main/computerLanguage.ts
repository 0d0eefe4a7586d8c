import { chosenLanguage, languageOverride } from '../shared/i18n/language.ts';
import { speakLanguage } from '../shared/i18n/speakLanguage.ts';

/** The language that the computer itself speaks. */
export function computerLanguage(): string {
  return new Intl.NumberFormat().resolvedOptions().locale;
}

/** Speaks the computer's language until the person's own choice is read. */
export function speakComputerLanguage(packaged: boolean): Promise<void> {
  return speakLanguage(chosenLanguage(languageOverride(process.env, packaged), [computerLanguage()]));
}
