import { checksRestWords, checksSpanWords } from '../../../shared/taskWords/checksSpan.ts';
import type { ChecksFact } from '../../../shared/taskWords/taskFacts.ts';
import { RestingWords } from './RestingWords.tsx';

export interface ChecksWordsProps {
  readonly checks: ChecksFact;
  readonly now: number;
  readonly focusable?: boolean;
}

/** How a change's checks stand and for how long, with the exact times on rest. */
export function ChecksWords({ checks, now, focusable = false }: ChecksWordsProps) {
  const { words, span, at } = checks;
  const said = span ? checksSpanWords(words, span, now) : words;
  return <RestingWords words={said} rest={span && checksRestWords(span, at, now)} focusable={focusable} />;
}
