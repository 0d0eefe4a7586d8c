/**
 * GitLab carries out the lines of a description or a comment that begin with a command, such as "/merge", and takes
 * them out of the text. Only the command's name stands between the slash and a space or the line's end.
 */
const COMMAND = /^([ \t]*)\/(?=\w+(?:\s|$))/gm;
/** Those that merge a change, have it merged later, or bring its branch up to date. */
const MERGING = /^[ \t]*\/(?:merge|ship|rebase)(?:\s|$)/im;

/** The same words, of which GitLab carries out nothing; they look the same on its pages. */
export function withoutQuickActions(words: string): string {
  return words.replace(COMMAND, '$1\\/');
}

/** An approval counts as given by whoever is signed in. */
export function approvesByWords(words: unknown): boolean {
  return typeof words === 'string' && /^[ \t]*\/(?:un)?approve(?:\s|$)/im.test(words);
}

export function mergesByWords(words: unknown): boolean {
  return typeof words === 'string' && MERGING.test(words);
}
