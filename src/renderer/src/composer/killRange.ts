import type { Kill } from '../design/core/composerKeys.ts';

/** What a kill takes. At the end of a line that it goes towards, it takes the line break. */
export function killRange(
  text: string,
  caret: number,
  kill: Kill,
): { readonly start: number; readonly end: number } {
  switch (kill) {
    case 'kill-word-before': {
      let start = caret;
      while (start > 0 && isSpace(text, start - 1)) start -= 1;
      while (start > 0 && !isSpace(text, start - 1)) start -= 1;
      return { start, end: caret };
    }
    case 'kill-line-before': {
      const start = caret === 0 ? 0 : text.lastIndexOf('\n', caret - 1) + 1;
      return { start: start === caret ? Math.max(0, caret - 1) : start, end: caret };
    }
    case 'kill-line-after': {
      const end = text.indexOf('\n', caret);
      if (end < 0) return { start: caret, end: text.length };
      return { start: caret, end: end === caret ? end + 1 : end };
    }
  }
}

function isSpace(text: string, place: number): boolean {
  return /\s/.test(text.charAt(place));
}
