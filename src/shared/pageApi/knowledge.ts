import type { PageNames } from './pageNames.ts';

export const knowledge = {
  collections: 'amx:knowledge:collections',
  graph: 'amx:knowledge:graph',
  concepts: 'amx:knowledge:concepts',
  findings: 'amx:knowledge:findings',
  directions: 'amx:knowledge:directions',
  direction: 'amx:knowledge:direction',
  entry: 'amx:knowledge:entry',
  refs: 'amx:knowledge:refs',
  uses: 'amx:knowledge:uses',
  changeDirection: 'amx:knowledge:direction:change',
  onChanged: 'amx:knowledge:changed',
} as const satisfies PageNames;
