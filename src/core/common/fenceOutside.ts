import { randomBytes } from 'node:crypto';
import { fencedAnswer } from '../../shared/outsideWords.ts';

/** Marks what a reader of strangers' words says itself. */
export const READER_DATA_LABEL = 'reader-data';

/** Words from outside as an agent reads them: between marks that nobody outside could foresee. */
export function fenceOutside(label: string, readAt: number, words: string): string {
  return fencedAnswer(label, randomBytes(8).toString('hex'), readAt, words);
}
