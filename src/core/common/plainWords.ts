/** Scripts that put no space between words. */
const UNSPACED = /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}\p{sc=Thai}]/u;

/** Whether a text says these words, whatever marks, cases and breaks either is written with. Nothing says no words. */
export function saysWithin(text: string, words: string): boolean {
  const wanted = plain(words);
  if (wanted === '') return false;
  const said = plain(text);
  return UNSPACED.test(wanted) ? said.includes(wanted) : ` ${said} `.includes(` ${wanted} `);
}

function plain(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim();
}
