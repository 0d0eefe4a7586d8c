import type { PageNames } from './pageNames.ts';

/** What is done with one task. */
export const task = {
  interrupt: 'amx:task:interrupt',
  pin: 'amx:task:pin',
  run: 'amx:task:run',
  steer: 'amx:task:steer',
} as const satisfies PageNames;
