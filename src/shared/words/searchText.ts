/** A text as search compares it: lower case, with every typographic quote read as the one on the keyboard. */
export function foldForSearch(text: string): string {
  return text
    .toLowerCase()
    .replace(/[\u2018\u2019\u201a\u201b\u02bc]/g, "'")
    .replace(/[\u201c\u201d\u201e\u201f]/g, '"');
}
