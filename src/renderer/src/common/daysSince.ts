/** How many days ago a time was, by this computer's calendar: 0 is today. */
export function daysSince(at: number, now: number): number {
  return dayOf(now) - dayOf(at);
}

function dayOf(at: number): number {
  const date = new Date(at);
  return Math.round(Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / 86_400_000);
}
