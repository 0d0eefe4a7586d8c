/*
 * Turns messages that were already read into a plain text report: a counted line per language,
 * then a line for each area with gaps. A complete language still gets its line, such as "0 of 4
 * missing".
 */
import { languageForModels } from '../../src/shared/i18n/catalogLanguages.ts';
import { type Message, TRANSLATIONS } from './sources.ts';

/** What each language still lacks, by area. */
export function missingTranslations(messages: readonly Message[]): string {
  return TRANSLATIONS.map((language) => {
    const missing = messages.filter((message) => !message.translations.has(language));
    const areas = [...Map.groupBy(missing, (message) => message.area)].map(
      ([area, lacking]) => `  ${area}: ${lacking.map((message) => message.name).join(', ')}`,
    );
    return [`${languageForModels(language)}: ${missing.length} of ${messages.length} missing`, ...areas].join(
      '\n',
    );
  }).join('\n');
}
