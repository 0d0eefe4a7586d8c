import { type AnswerPart, readAnswer } from './readAnswer.ts';

const WITHIN_WORDS = new Set(['a', 'code', 'em', 's', 'strong']);

/** An answer on one line, without the marks of its markdown. */
export function plainLine(text: string): string {
  return wordsOf(readAnswer(text)).replace(/\s+/g, ' ').trim();
}

/** What stands on lines of its own is set apart by a space. */
export function wordsOf(parts: readonly AnswerPart[]): string {
  return parts
    .map((part) => {
      if (typeof part === 'string') return part;
      return WITHIN_WORDS.has(part.tag) ? wordsOf(part.parts) : `${wordsOf(part.parts)} `;
    })
    .join('');
}
