/*
 * Answers the dispatcher's requests about batches: one reads the views, the other passes an answer
 * on.
 */
import type { BatchesView } from '../../shared/records/batchesView.ts';
import { handlers } from '../dispatcher/handlers.ts';
import type { Batches } from './batches.ts';

export interface BatchesServices {
  readonly batches: Pick<Batches, 'answer'>;
  readonly batchViews: () => readonly BatchesView[];
}

export function batchHandlers({ batches, batchViews }: BatchesServices) {
  return handlers({
    'amx:repos:batches': () => [...batchViews()],
    'amx:repos:batch-answer': async (repoId, answer) => {
      const refusal = await batches.answer(repoId, answer);
      // A refusal comes back as a value; ok is answered only without one.
      if (refusal !== undefined) throw new Error(refusal);
      return { ok: true };
    },
  });
}
