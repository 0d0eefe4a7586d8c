/**
 * What to type in place of the selection, so that each path stands on a line of its own: the paths untouched, with a
 * line break before and after where the words beside them don't bring one.
 */
export function pathInsertion(words: string, start: number, end: number, paths: readonly string[]): string {
  if (paths.length === 0) return '';
  const before = words.slice(0, start);
  const after = words.slice(end);
  return [
    before === '' || before.endsWith('\n') ? '' : '\n',
    paths.join('\n'),
    after === '' || after.startsWith('\n') ? '' : '\n',
  ].join('');
}
