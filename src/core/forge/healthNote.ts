import type { ForgeHealthChange } from './signIns/signInHealth.ts';

/** The feed line for a host that went out of reach; none for one where no project of the captain's lives. */
export function forgeHealthNote(
  { from, to, name }: Pick<ForgeHealthChange, 'from' | 'to' | 'name'>,
  projects: number,
): string | undefined {
  const wentAway = to === 'unavailable' && from !== 'unavailable';
  return wentAway && projects > 0 ? `Could not reach ${name} - trying again.` : undefined;
}
