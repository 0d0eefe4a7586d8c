import { z } from 'zod';
import { kindWords, OPERATIONAL } from './kindWords.ts';

/** Kinds that nothing builds any more. Rows saved before still read. */
export const RETIRED_WORDS = {
  'review-cap': kindWords(
    { task: z.object({ id: z.string(), title: z.string() }), report: z.string() },
    ({ task, report }) =>
      `${OPERATIONAL} task ${task.id} "${task.title}" was held for its number of reviews. Holds by count are retired, ` +
      `so nothing holds it for that now. The report that the hold kept back:\n${report}`,
  ),
};
