import type { PageNames } from './pageNames.ts';

export const forges = {
  projects: 'amx:forges:projects',
  signIn: 'amx:forges:sign-in',
  signOut: 'amx:forges:sign-out',
  view: 'amx:forges:view',
  onChanged: 'amx:forges:changed',
} as const satisfies PageNames;
