import { z } from 'zod';
import type { SavedWake } from './wake.ts';

/** Opens every wake that tells the steerwright of the crew and the home, as its instructions name it. */
export const OPERATIONAL = '[zw-op]';
/** Stands on a line of its own before what the captain said or chose. */
export const CAPTAIN_SAYS = '[user]';
/** Either of them at the head of a line. */
const SPEAKS_AS = /^(\s*)\[(\s*(?:zw-op|user)\s*)\]/gim;

/** One kind of wake: its facts, and the words that a model is served for them. */
export interface KindWords<Facts> {
  readonly facts: z.ZodType<Facts>;
  /** Nothing when the wake's facts are not those of the kind. */
  readonly words: (wake: SavedWake) => string | undefined;
}

/**
 * Declares a kind for its family's map. The facts are saved data: a field keeps its name and meaning, and one that is
 * added later is optional. They hold what happened, never a sentence of the wake's own. Whatever a text among them says,
 * it speaks neither as the app nor as the captain, unless all of it is the captain's own.
 */
export function kindWords<Fields extends z.ZodRawShape>(
  fields: Fields,
  words: (facts: z.infer<z.ZodObject<Fields>>, wake: SavedWake) => string,
  { isCaptains = false }: { readonly isCaptains?: boolean } = {},
): KindWords<z.infer<z.ZodObject<Fields>>> {
  const facts = z.object(fields);
  return {
    facts,
    words: (wake) => {
      const read = facts.safeParse(isCaptains ? wake.facts : speakingAsNobody(wake.facts));
      return read.success ? words(read.data, wake) : undefined;
    },
  };
}

/** The value with both marks broken wherever they begin a line of a text. Each text stays as long as it was. */
function speakingAsNobody(value: unknown): unknown {
  if (typeof value === 'string') return value.replace(SPEAKS_AS, '$1($2)');
  if (Array.isArray(value)) return value.map(speakingAsNobody);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, one]) => [speakingAsNobody(name), speakingAsNobody(one)]),
  );
}

/** Hours with one decimal, a half rounded up. */
export function hoursOf(durationMs: number): string {
  return (Math.round(durationMs / 360_000) / 10).toFixed(1);
}
