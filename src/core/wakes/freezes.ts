/*
 * Turns the freeze record of one app version into a wake of kind app-freezes. freezeWake spreads
 * the record beside the project to form the facts, and the entry in FREEZE_WORDS splits the two
 * apart again to build the text. The helpers below return fragments whose spaces and stops fit
 * that template, so a change to one has to be read in the whole sentence.
 */
import { z } from 'zod';
import { kindWords, OPERATIONAL } from './kindWords.ts';
import type { OnceWake } from './wake.ts';

/**
 * Limits the sentence only; the facts keep every place. The slice takes the first ones without
 * sorting, so the record's order decides which are named.
 */
const PLACES_TOLD = 5;

/** What the times came to that one version of the app stopped answering. */
export const versionFreezesSchema = z.object({
  version: z.string(),
  finished: z.object({
    count: z.int(),
    wallMs: z.number(),
    longestMs: z.number(),
    cpuMs: z.number(),
    /** Where the thread was, the most frequent first. */
    places: z.array(z.object({ name: z.string(), count: z.int() })).readonly(),
  }),
  /** Nothing is known of these but that they began. */
  unfinished: z.object({ count: z.int(), newestAt: z.string().nullable() }),
});
export type VersionFreezes = z.infer<typeof versionFreezesSchema>;

export const FREEZE_WORDS = {
  'app-freezes': kindWords(
    { ...versionFreezesSchema.shape, project: z.object({ id: z.string(), name: z.string() }) },
    ({ project, ...freezes }) =>
      `${OPERATIONAL} the app's freeze record saw version ${freezes.version} stop answering ${times(freezes.finished.count)}` +
      `${unfinishedWords(freezes)}. ${finishedWords(freezes)} The app's own source is the project "${project.name}" (${project.id}): ` +
      'if the captain works on the app, a crewmate there can find the cause. Otherwise this needs nothing.',
  ),
};

/** Told once for each version, aimed at the project of the app's own source. */
export function freezeWake(
  freezes: VersionFreezes,
  { id, name }: { readonly id: string; readonly name: string },
): OnceWake {
  return {
    facts: { kind: 'app-freezes', ...freezes, project: { id, name } },
    once: `app-freezes:${freezes.version}`,
  };
}

/**
 * Follows the count of finished freezes directly, hence the leading space: 3 finished and 1 not
 * reads "3 times and found 1 that never finished".
 */
function unfinishedWords({ unfinished: { count } }: VersionFreezes): string {
  if (count === 0) return '';
  return ` and found ${count} that never finished, whose duration, processor time and location are unknown`;
}

function finishedWords({ finished, unfinished }: VersionFreezes): string {
  const { count, wallMs, longestMs, cpuMs, places } = finished;
  const where = places
    .slice(0, PLACES_TOLD)
    .map((place) => `${place.name}, ${times(place.count)}`)
    .join('; ');
  const place = where === '' ? 'no location is known' : `the thread was at: ${where}`;
  // With none finished there are no durations to tell, so the start of the newest unfinished one
  // stands in for them.
  if (count === 0) {
    return `None finished; the newest that never finished began at ${unfinished.newestAt}, and ${place}.`;
  }
  return `Those took ${seconds(wallMs)} in all, the longest ${seconds(longestMs)}, and ${seconds(cpuMs)} of the processor; ${place}.`;
}

function times(count: number): string {
  return count === 1 ? '1 time' : `${count} times`;
}

/**
 * 12,340 ms becomes "12.3 s", and anything under 50 ms shows as "0.0 s".
 */
function seconds(ms: number): string {
  return `${(ms / 1_000).toFixed(1)} s`;
}
