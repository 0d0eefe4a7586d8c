import { SOURCE_LANGUAGE } from './catalogLanguages.ts';

let current: string = SOURCE_LANGUAGE;
const listeners = new Set<() => void>();

/** The tag this process or document speaks. A tag the catalog lacks is kept as it is and reads English words. */
export function currentLanguage(): string {
  return current;
}

export function setCurrentLanguage(tag: string): void {
  if (tag === current) return;
  current = tag;
  for (const listener of [...listeners]) tell(listener);
}

/** Calls the listener after each change, until the returned function is called. */
export function onLanguageChange(listener: () => void): () => void {
  const entry = () => listener();
  listeners.add(entry);
  return () => {
    listeners.delete(entry);
  };
}

/** Runs one wording in another language. Nobody is told: the language is back before anyone else can speak. */
export function inLanguage<Result>(tag: string, word: () => Result): Result {
  const before = current;
  current = tag;
  try {
    return word();
  } finally {
    current = before;
  }
}

/** A listener that fails doesn't keep the others from hearing: its error surfaces on its own. */
function tell(listener: () => void): void {
  try {
    listener();
  } catch (error) {
    void Promise.reject(error);
  }
}
