import type { PageNames } from './pageNames.ts';

export const repos = {
  batchAnswer: 'amx:repos:batch-answer',
  batches: 'amx:repos:batches',
  configure: 'amx:repos:configure',
  list: 'amx:repos:list',
  move: 'amx:repos:move',
  removal: 'amx:repos:removal',
  remove: 'amx:repos:remove',
  setup: 'amx:repos:setup',
  onBatches: 'amx:repos:batches',
} as const satisfies PageNames;
