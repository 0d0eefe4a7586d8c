/** A language the catalog speaks, with the names it has for people, for models and for the computer. */
interface CatalogLanguageFacts {
  /** The locale whose number and plural forms the language takes. */
  readonly format: string;
  readonly ownName: string;
  readonly englishName: string;
  readonly rightToLeft?: true;
  /** A pseudo-language is made from the English words and exists to look at the window's layout. */
  readonly pseudo?: true;
}

const LANGUAGES = {
  en: { format: 'en-US', ownName: 'English', englishName: 'English' },
  ar: { format: 'ar', ownName: 'العربية', englishName: 'Arabic', rightToLeft: true },
  de: { format: 'de', ownName: 'Deutsch', englishName: 'German' },
  es: { format: 'es', ownName: 'Español', englishName: 'Spanish' },
  fr: { format: 'fr', ownName: 'Français', englishName: 'French' },
  ja: { format: 'ja', ownName: '日本語', englishName: 'Japanese' },
  ko: { format: 'ko', ownName: '한국어', englishName: 'Korean' },
  'pt-BR': { format: 'pt-BR', ownName: 'Português (Brasil)', englishName: 'Brazilian Portuguese' },
  'zh-Hans': { format: 'zh-Hans', ownName: '简体中文', englishName: 'Simplified Chinese' },
  'zh-Hant': { format: 'zh-Hant', ownName: '繁體中文', englishName: 'Traditional Chinese' },
  'en-XA': { format: 'en', ownName: 'Accented English', englishName: 'English', pseudo: true },
  'ar-XB': {
    format: 'ar',
    ownName: 'Right-to-left English',
    englishName: 'English',
    rightToLeft: true,
    pseudo: true,
  },
} as const satisfies Readonly<Record<string, CatalogLanguageFacts>>;

export type CatalogLanguage = keyof typeof LANGUAGES;

export const SOURCE_LANGUAGE = 'en' satisfies CatalogLanguage;

/** English first, then each translation, then the pseudo-languages. */
export const CATALOG_LANGUAGES: readonly CatalogLanguage[] = Object.keys(LANGUAGES).filter(isCatalogLanguage);

export function isCatalogLanguage(tag: string): tag is CatalogLanguage {
  return Object.hasOwn(LANGUAGES, tag);
}

export function isPseudoLanguage(tag: string): boolean {
  return factsOf(tag).pseudo === true;
}

export function languageDirection(tag: string): 'ltr' | 'rtl' {
  return factsOf(tag).rightToLeft ? 'rtl' : 'ltr';
}

/** The locale for a language's numbers and plural forms; a tag the catalog lacks reads English words, so it takes English's. */
export function languageFormatTag(tag: string): string {
  return factsOf(tag).format;
}

/** The language's name in that language. */
export function ownLanguageName(tag: CatalogLanguage): string {
  return factsOf(tag).ownName;
}

/**
 * The language a model is told to write for, as "Japanese (ja)". A pseudo-language reads as English: the crew
 * writes English while someone looks at the window's layout.
 */
export function languageForModels(tag: string): string {
  const language = isCatalogLanguage(tag) && !isPseudoLanguage(tag) ? tag : SOURCE_LANGUAGE;
  return `${factsOf(language).englishName} (${language})`;
}

/** The languages a macOS application bundle declares, each as macOS names its folder. */
// Waits for the app on a Mac.
export function macLanguageFolders(): readonly string[] {
  return CATALOG_LANGUAGES.filter((tag) => !isPseudoLanguage(tag)).map(macLanguageFolder);
}

function macLanguageFolder(tag: CatalogLanguage): string {
  if (tag === 'zh-Hans') return 'zh_CN';
  if (tag === 'zh-Hant') return 'zh_TW';
  return tag.replaceAll('-', '_');
}

function factsOf(tag: string): CatalogLanguageFacts {
  return LANGUAGES[isCatalogLanguage(tag) ? tag : SOURCE_LANGUAGE];
}
