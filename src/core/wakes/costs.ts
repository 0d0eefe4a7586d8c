import { z } from 'zod';
import { kindWords } from './kindWords.ts';

/** What becomes of a crewmate whose task passed its cost limit. */
export const COST_WORDS = {
  'cost-limit-lifted': kindWords(
    { task: z.object({ id: z.string(), key: z.string() }), limitUsd: z.number() },
    ({ task: { id, key }, limitUsd }) =>
      `Task ${key || id} passed its cost limit of $${limitUsd}, so your turn was stopped after its last call. The user lets the work go on: take it up where it stopped. What you had finished needs no second report.`,
  ),
};
