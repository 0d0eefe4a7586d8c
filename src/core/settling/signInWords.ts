import type { Forge } from '../forge/forge.ts';

/** Every tool that meets a missing sign-in says the same, so that it reaches the captain as one thing to do. */
export function signInWords({ place, host }: Pick<Forge, 'host' | 'place'>): string {
  return `Not signed in to ${place} (${host}). Report this as a blocker: the captain signs in to ${place} in the app's Settings. Do not sign in yourself, and do not look for another way in.`;
}
