/*
 * Judges whether a rule can stand: each check returns nothing when it can, and throws the first
 * objection it finds. checkSpec branches on the kind of rule, measures times against the `now` it
 * is given, and asks the event sources about rules on events.
 */
import { type AutomationSpec, SHORTEST_INTERVAL_MINUTES } from '../../shared/records/automation.ts';
import type { EventSources } from './eventSources.ts';
import { isTimeZone } from './nextFire.ts';

const MINUTE_MS = 60_000;

/** Throws, in a sentence for whoever asks, why a rule can't be as it was asked for. */
export function checkPrompt(prompt: string): void {
  if (prompt.trim() === '') throw new Error('An automation needs a prompt.');
}

/** The same for when it fires. */
export function checkSpec(spec: AutomationSpec, now: number, sources: EventSources): void {
  switch (spec.kind) {
    case 'every':
      if (spec.minutes < SHORTEST_INTERVAL_MINUTES) {
        throw new Error(`An automation runs at most every ${SHORTEST_INTERVAL_MINUTES} minutes.`);
      }
      // NaN minutes get past the comparison above, which is false for NaN, and are caught here
      // together with spans that overflow a Date.
      if (isDate(now + spec.minutes * MINUTE_MS)) return;
      throw new Error(`No calendar goes on for another ${spec.minutes} minutes.`);
    case 'once':
      if (spec.at > now && isDate(spec.at)) return;
      throw new Error('An automation that runs once needs a future time that calendars know.');
    case 'daily':
    case 'weekly':
      if (spec.timeZone === undefined || isTimeZone(spec.timeZone)) return;
      throw new Error(`"${spec.timeZone}" is no time zone. Name one such as "Europe/Lisbon".`);
    case 'event': {
      const { source, kind } = sources.told(spec);
      const { filter = {} } = spec;
      const known = kind.filters.map(({ id }) => id);
      const unknown = Object.keys(filter).find((id) => !known.includes(id));
      if (unknown !== undefined) {
        throw new Error(`"${kind.label}" can't be narrowed by "${unknown}", only by ${known.join(', ')}.`);
      }
      const missing = kind.filters.find(({ id, required }) => required && !filter[id]?.trim());
      if (missing) throw new Error(`"${kind.label}" needs a ${missing.id}.`);
      // A required filter that is blank has thrown by now, so this finds optional ones: `{ branch:
      // ' ' }` trims to '' and throws, while one left out is undefined and passes.
      const blank = known.find((id) => filter[id]?.trim() === '');
      if (blank !== undefined) throw new Error(`Leave out "${blank}", or give it a value.`);
      // Comes last, so that the source judges only filters it declares, none of them blank.
      const refusal = source.refuses(filter);
      if (refusal !== undefined) throw new Error(refusal);
    }
  }
}

/**
 * A Date reaches 8.64e15 ms either side of 1970; beyond that getTime gives NaN.
 */
function isDate(at: number): boolean {
  return !Number.isNaN(new Date(at).getTime());
}
