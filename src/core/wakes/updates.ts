import { z } from 'zod';
import { kindWords } from './kindWords.ts';

/** What a crewmate reads that an update of the app stopped. */
export const UPDATE_WORDS = {
  'stopped-for-update': kindWords(
    { task: z.object({ id: z.string(), key: z.string() }) },
    ({ task: { id, key } }) =>
      `Ambrovex ended for an update, so your turn on task ${key || id} was stopped after its last call. Take the work up where it stopped. What you had finished needs no second report.`,
  ),
};
