import { type Block, readAnswer } from './readAnswer.ts';
import type { Span } from './readSpans.ts';

/** An answer on one line, without the marks of its markdown. */
export function plainLine(text: string): string {
  return readAnswer(text).map(wordsOf).join(' ').replace(/\s+/g, ' ').trim();
}

function wordsOf(block: Block): string {
  if (block.kind === 'code') return block.text;
  if (block.kind === 'words') return block.spans.map(spanWords).join('');
  return block.items.flatMap((item) => item.map(wordsOf)).join(' ');
}

function spanWords(span: Span): string {
  return 'spans' in span ? span.spans.map(spanWords).join('') : span.text;
}
