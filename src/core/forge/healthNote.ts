// Waits for the sign-ins to code hosts.

/** How a host's sign-in went from one state to another. */
export interface ForgeHealthChange {
  readonly from: string;
  readonly to: string;
  /** The host's name for people. */
  readonly name: string;
}

/** The feed line for a host that went out of reach; none for one where no project of the captain's lives. */
export function forgeHealthNote({ from, to, name }: ForgeHealthChange, projects: number): string | undefined {
  const wentAway = to === 'unavailable' && from !== 'unavailable';
  return wentAway && projects > 0 ? `Could not reach ${name} - trying again.` : undefined;
}
