import { settingFrom } from '../common/environment.ts';
import {
  CATALOG_LANGUAGES,
  type CatalogLanguage,
  isCatalogLanguage,
  isPseudoLanguage,
  SOURCE_LANGUAGE,
} from './catalogLanguages.ts';
import { COMPLETE_LANGUAGES } from './generated/translations.js';

export interface LikelySubtags {
  readonly language: string;
  readonly script: string | undefined;
  readonly region: string | undefined;
  /** The region the tag itself named. */
  readonly namedRegion: string | undefined;
}

/** A tag with the script and region most of its readers use, or nothing for a tag that is no locale. */
export function likelySubtags(tag: string): LikelySubtags | undefined {
  try {
    const locale = new Intl.Locale(tag);
    const { language, script, region } = locale.maximize();
    return { language, script, region, namedRegion: locale.region };
  } catch {
    return undefined;
  }
}

/** The languages a person can pick: those that word everything. A choice that was saved stays, whatever it lacks. */
export function choosableLanguages(): readonly CatalogLanguage[] {
  return CATALOG_LANGUAGES.filter((tag) => !isPseudoLanguage(tag) && COMPLETE_LANGUAGES.includes(tag));
}

/**
 * The catalog's language for the computer's preferred ones, most preferred first: the first that the catalog has in
 * the same language and script, whatever the region, so that "pt-PT" reads Brazil's Portuguese and "zh-HK"
 * Traditional Chinese.
 */
export function computerLanguage(
  preferred: readonly string[],
  offered: readonly CatalogLanguage[] = choosableLanguages(),
): CatalogLanguage {
  for (const tag of preferred) {
    const wanted = likelySubtags(tag);
    const match = wanted && offered.find((candidate) => sameWriting(candidate, wanted));
    if (match) return match;
  }
  return SOURCE_LANGUAGE;
}

/** The language for a saved choice; without one, or with one that this build doesn't have, the computer's. */
export function chosenLanguage(
  choice: string | null | undefined,
  preferred: readonly string[],
): CatalogLanguage {
  return typeof choice === 'string' && isCatalogLanguage(choice) ? choice : computerLanguage(preferred);
}

/** The language a run from source is asked to speak, pseudo-languages included; an installed app isn't asked. */
export function languageOverride(
  environment: Readonly<Record<string, string | undefined>>,
  packaged: boolean,
): string | undefined {
  return packaged ? undefined : settingFrom(environment, 'LANGUAGE');
}

function sameWriting(candidate: CatalogLanguage, wanted: LikelySubtags): boolean {
  const own = likelySubtags(candidate);
  return own?.language === wanted.language && own.script === wanted.script;
}
