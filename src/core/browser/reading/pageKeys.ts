import { withoutQuery } from '../openBrowser.ts';

/** Stands where a key stood. */
export const KEY_HIDDEN = '[key hidden]';

/** How the keys of model providers and code hosts begin. */
const PREFIXED =
  /(?<![A-Za-z0-9])(?:(?:sk|pk|rk|gsk|hf|xai|nvapi|pplx|csk|gh[oprsu]|github_pat|glpat|xox[abeprs]|npm)[-_][\w-]{6,}|(?:AIza|AKIA|ASIA|eyJ|ya29\.)[\w.-]{8,})/gi;
/** Nobody says a word like these: it is an id or a token, and which of them can't be told. */
const RANDOM =
  /(?<![A-Za-z0-9])(?=[A-Za-z]*\d)(?=\d*[A-Za-z])[A-Za-z0-9]{24,}|(?<![\w-])(?=[\w-]*[A-Z])(?=[\w-]*(?:[a-z]\d|\d[A-Za-z]))[\w-]{24,}/g;

/** The words without the access keys among them, and all else as it is. */
export function hideKeys(words: string): string {
  return words.replace(PREFIXED, KEY_HIDDEN).replace(RANDOM, KEY_HIDDEN);
}

/** The same, without what a sign-in put into the addresses among them. */
export function withoutTheirs(words: string): string {
  return hideKeys(words.replace(/https?:\/\/[^\s"'<>]+/gi, withoutQuery));
}

export function holdsKey(words: string): boolean {
  return hideKeys(words) !== words;
}
