import type { SettleMode } from './crewToolDelegate.ts';

/** What was not done, by what was asked without a closing sentence. */
const NOT_DONE: Readonly<Record<SettleMode | 'done' | 'cancel', string>> = {
  'merge-pr': 'Nothing was merged',
  land: 'Nothing was landed',
  discard: 'Nothing was discarded',
  done: 'The task was not closed',
  cancel: 'The task was not cancelled',
};

/** The answer to a call that would close work without saying what became of it. */
export function closingSentenceMissing(mode: keyof typeof NOT_DONE): string {
  return `${NOT_DONE[mode]}: closing_sentence is missing. Call again with one sentence for the captain that says what became of the work.`;
}
