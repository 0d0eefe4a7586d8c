import { escapeHtmlAttribute } from '../common/htmlEscape.ts';
import { languageDirection } from './catalogLanguages.ts';
import { computerLocale } from './formats.ts';

/** Where a frame's document finds the computer's locale, which dates and times in English take. */
export const FRAME_LOCALE_ATTRIBUTE = 'data-locale';

/** The attributes with which a document's root element names its language. */
export function languageAttributes(language: string): string {
  const locale = computerLocale();
  return Object.entries({
    lang: language,
    dir: languageDirection(language),
    ...(locale !== undefined && { [FRAME_LOCALE_ATTRIBUTE]: locale }),
  })
    .map(([name, value]) => `${name}="${escapeHtmlAttribute(value)}"`)
    .join(' ');
}
