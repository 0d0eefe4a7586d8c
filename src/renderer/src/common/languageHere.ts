import { type CatalogLanguage, chosenLanguage } from '../../../shared/i18n/language.ts';

/** What the program around the page tells it in its address. The browser's own languages can be others. */
const told = new URLSearchParams(location.search);
const asked = told.get('language');

/** The computer's own locale. */
export const LOCALE_HERE = told.get('locale') ?? '';

/** The language for the person's saved choice, as the program and its core speak it too. */
export function languageHere(choice: string | null | undefined): CatalogLanguage {
  return chosenLanguage(asked ?? choice, [LOCALE_HERE]);
}
