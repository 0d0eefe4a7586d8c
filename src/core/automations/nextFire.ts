import type { AutomationSpec } from '../../shared/records/automation.ts';

const MINUTE_MS = 60_000;
const EVERY_DAY: readonly number[] = [0, 1, 2, 3, 4, 5, 6];

type ClockSpec = Extract<AutomationSpec, { kind: 'daily' | 'weekly' }>;

/**
 * The first planned moment after one; none for a rule on events. A time of day that a clock change leaves out comes as
 * much later as the clock was put forward, and one that it repeats counts once.
 */
export function computeNextFire(spec: AutomationSpec, after: number): number | undefined {
  switch (spec.kind) {
    case 'every':
      return after + spec.minutes * MINUTE_MS;
    case 'daily':
      return nextAt(spec, EVERY_DAY, after);
    case 'weekly':
      return nextAt(spec, spec.days, after);
    case 'once':
      return spec.at;
    case 'event':
      return undefined;
  }
}

/** How many planned moments lie after one that was missed, up to now. */
export function missedSince(spec: AutomationSpec, planned: number, now: number): number {
  if (spec.kind === 'every') return Math.max(0, Math.floor((now - planned) / (spec.minutes * MINUTE_MS)));
  if (spec.kind === 'once' || spec.kind === 'event') return 0;
  let missed = 0;
  let next = computeNextFire(spec, planned);
  while (next !== undefined && next <= now) {
    missed += 1;
    next = computeNextFire(spec, next);
  }
  return missed;
}

/** The zone that the rule's time of day is read in; none for a rule without one. */
export function zoneOf(spec: AutomationSpec): string | undefined {
  return spec.kind === 'daily' || spec.kind === 'weekly' ? (spec.timeZone ?? homeZone()) : undefined;
}

export function homeZone(): string {
  return Temporal.Now.timeZoneId();
}

export function isTimeZone(name: string): boolean {
  try {
    Temporal.Instant.fromEpochMilliseconds(0).toZonedDateTimeISO(name);
    return true;
  } catch {
    return false;
  }
}

function nextAt(
  { hour, minute, timeZone = homeZone() }: ClockSpec,
  days: readonly number[],
  after: number,
): number | undefined {
  const today = Temporal.Instant.fromEpochMilliseconds(after).toZonedDateTimeISO(timeZone).toPlainDate();
  // A single chosen day whose time has passed today is a week ahead.
  for (let ahead = 0; ahead <= 7; ahead += 1) {
    const date = today.add({ days: ahead });
    if (!days.includes(date.dayOfWeek % 7)) continue;
    const at = date.toZonedDateTime({ timeZone, plainTime: { hour, minute } }).epochMilliseconds;
    if (at > after) return at;
  }
  return undefined;
}
