/** A crewmate sits idle since then, and no rung of the idle ladder has acted in that time; null while it works. */
export function idleFrom(since: number | null) {
  return { idleSince: since, recoveryRung: 0, recoveryCount: 0, recoveryAt: null } as const;
}
