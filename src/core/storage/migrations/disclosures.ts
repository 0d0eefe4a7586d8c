import { columnStep, type Migration } from './migration.ts';

/** 119: what contributions to a project say of the AI's part in them. */
export const disclosures: readonly Migration[] = [
  columnStep(119, 'what contributions say of the AI in them', { repos: { disclosure: 'TEXT' } }),
];
