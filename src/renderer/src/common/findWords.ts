import { foldForSearch } from '../../../shared/words/searchText.ts';
import type { Span } from './shownText.ts';

/** Every place of the words in a text. Case, accents and how much white space there is make no difference. */
export function findWords(text: string, words: string): readonly Span[] {
  const wanted = plainly(words).text.trim();
  if (wanted === '') return [];
  const looked = plainly(text);
  const placeOf = (at: number) => looked.places[at] ?? text.length;
  const spans: Span[] = [];
  for (let at = looked.text.indexOf(wanted); at >= 0; at = looked.text.indexOf(wanted, at + wanted.length)) {
    spans.push([placeOf(at), placeOf(at + wanted.length)]);
  }
  return spans;
}

/** The text as it is compared, and where each of its units came from. */
function plainly(text: string): { readonly text: string; readonly places: readonly number[] } {
  const places: number[] = [];
  let plain = '';
  let isSpace = false;
  for (let place = 0; place < text.length; ) {
    const character = String.fromCodePoint(text.codePointAt(place) ?? 0);
    const folded = foldOf(character);
    if (folded !== ' ' || !isSpace) {
      plain += folded;
      for (let unit = 0; unit < folded.length; unit += 1) places.push(place);
    }
    if (folded !== '') isSpace = folded === ' ';
    place += character.length;
  }
  return { text: plain, places };
}

const folds = new Map<string, string>();

function foldOf(character: string): string {
  const known = folds.get(character);
  if (known !== undefined) return known;
  const folded = /\s/.test(character)
    ? ' '
    : foldForSearch(character)
        .normalize('NFD')
        .replace(/[\u0300-\u036f\u00ad\u200b]/g, '');
  folds.set(character, folded);
  return folded;
}
