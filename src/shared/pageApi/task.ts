import type { PageNames } from './pageNames.ts';

/** What is done with one task. */
export const task = { run: 'amx:task:run' } as const satisfies PageNames;
