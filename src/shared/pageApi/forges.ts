import type { PageNames } from './pageNames.ts';

export const forges = {
  projects: 'amx:forges:projects',
  signIn: 'amx:forges:sign-in',
  signInWithKey: 'amx:forges:sign-in-key',
  signInWithProgram: 'amx:forges:sign-in-program',
  signOut: 'amx:forges:sign-out',
  view: 'amx:forges:view',
  onChanged: 'amx:forges:changed',
} as const satisfies PageNames;
