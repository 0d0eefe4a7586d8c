import { chosenLanguage, languageOverride } from '../shared/i18n/language.ts';
import { speakLanguage } from '../shared/i18n/speakLanguage.ts';

/** The language that the computer itself speaks. */
export function computerLanguage(): string {
  return navigator.language;
}

/** What the pages are told of it in their address, so that they speak as the program does. */
export function languageForPages(packaged: boolean): string {
  const asked = languageOverride(process.env, packaged);
  const told = new URLSearchParams({
    locale: computerLanguage(),
    ...(asked !== undefined && { language: asked }),
  });
  return `?${told}`;
}

/** Speaks the language that the person chose, or the computer's where they chose none. */
export function speakChosenLanguage(packaged: boolean, choice: string | undefined): Promise<void> {
  const asked = languageOverride(process.env, packaged);
  return speakLanguage(chosenLanguage(asked ?? choice, [computerLanguage()]));
}

/** Speaks the computer's language until the person's own choice is read. */
export function speakComputerLanguage(packaged: boolean): Promise<void> {
  return speakChosenLanguage(packaged, undefined);
}
