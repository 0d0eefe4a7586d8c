import { setCurrentLanguage } from './currentLanguage.ts';
import { TRANSLATIONS } from './generated/translations.js';
import { learnTranslation } from './translated.ts';

const loads = new Map<string, Promise<void>>();

/** Speaks a language from now on. Messages read English until its words are there, which this waits for. */
export function speakLanguage(tag: string): Promise<void> {
  setCurrentLanguage(tag);
  return loadLanguage(tag);
}

/** Brings the words of a language. Where that fails it goes on reading English, and the error surfaces on its own. */
export function loadLanguage(tag: string): Promise<void> {
  const known = loads.get(tag);
  if (known) return known;
  const loading = load(tag).catch((error) => void Promise.reject(error));
  loads.set(tag, loading);
  return loading;
}

async function load(tag: string): Promise<void> {
  const translation = Object.hasOwn(TRANSLATIONS, tag) ? await TRANSLATIONS[tag]?.() : undefined;
  if (translation) learnTranslation(tag, translation.WORDS);
}
