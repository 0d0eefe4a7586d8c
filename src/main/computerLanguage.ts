import { languageOverride, startLanguage } from '../shared/i18n/language.ts';

/** The language that the computer itself speaks. */
export function computerLanguage(): string {
  return new Intl.NumberFormat().resolvedOptions().locale;
}

/** Speaks the computer's language until the person's own choice is read. */
export function speakComputerLanguage(packaged: boolean): void {
  startLanguage([computerLanguage()], languageOverride(process.env, packaged));
}
