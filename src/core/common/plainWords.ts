/** Scripts that put no space between words. */
const UNSPACED = /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}\p{sc=Thai}]/u;

/** Whether a text says these words, whatever marks, cases and breaks either is written with. Nothing says no words. */
export function saysWithin(text: string, words: string): boolean {
  const wanted = plain(words);
  if (wanted === '') return false;
  const said = plain(text);
  return UNSPACED.test(wanted) ? said.includes(wanted) : ` ${said} `.includes(` ${wanted} `);
}

const SENTENCE_END = /[.!?…]+(?=\s|$)|[。！？]+/u;
const SENTENCE_OR_LINE_END = /[.!?…]+(?=\s|$)|[。！？]+|\n+/u;

/**
 * Whether whole sentences or lines of a text say these words, written in whatever way. Less than a sentence can say the
 * opposite of it: "never push to main" holds "push to main".
 */
export function saysWhole(text: string, words: string): boolean {
  // What a colon opens belongs to it: "Never do this:" is no line of its own.
  const end = /:\s*\n/.test(text) ? SENTENCE_END : SENTENCE_OR_LINE_END;
  const sentences = (of: string) => of.split(end).map(plain).filter(Boolean);
  const [said, wanted] = [sentences(text), sentences(words)];
  return (
    wanted.length > 0 && said.some((_, at) => wanted.every((sentence, next) => sentence === said[at + next]))
  );
}

function plain(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim();
}
