/** A list as plain English puts it, for words that a model reads: "a, b and c". */
export function joinedWords(words: readonly string[]): string {
  const last = words.at(-1) ?? '';
  return words.length < 2 ? last : `${words.slice(0, -1).join(', ')} and ${last}`;
}
