/**
 * A page's words in parts of at most `size`. A part ends behind its last line break where that stands in its second half,
 * else at the size itself; joined, the parts are the words again.
 */
export function pageParts(words: string, size: number): readonly string[] {
  const parts: string[] = [];
  let from = 0;
  while (words.length - from > size) {
    const lineEnd = words.lastIndexOf('\n', from + size - 1) + 1;
    const end = lineEnd > from + size / 2 ? lineEnd : from + size;
    parts.push(words.slice(from, end));
    from = end;
  }
  return [...parts, words.slice(from)];
}
