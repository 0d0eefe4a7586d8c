/*
 * Defines what one voice may play as a Zod schema and infers the TypeScript types from it, so that
 * the run-time check and the static types change together. `kind` picks one of four shapes, and
 * each is strict: a field that belongs to another kind is refused, not dropped. The small checks
 * declared first are shared among the shapes, so a bound changed there moves in several places.
 * The inferred types carry no ranges; parsing enforces those.
 */
import { z } from 'zod';

/** The longest bar that a part may be written for, in steps. */
export const MOST_STEPS = 48;
/**
 * Counts entries, not places in the bar: three notes struck together on one step take three of
 * them.
 */
const MOST_NOTES = 48;

/**
 * Counted from 0, so 47 is the last. The bound is that of the longest bar: one of 4 beats with 4
 * steps each ends at step 15, which this check can't know.
 */
const step = z
  .int()
  .min(0)
  .max(MOST_STEPS - 1);
const share = z.number().min(0).max(1);
const low = z.int().min(24).max(96).describe('The lowest MIDI note.');
const high = z.int().min(24).max(108).describe('The highest MIDI note.');

/** What a voice plays, bar for bar. */
export const partSchema = z.discriminatedUnion('kind', [
  z
    .strictObject({
      kind: z.literal('figure'),
      low,
      notes: z
        .array(
          z.strictObject({
            at: step,
            tone: z
              .int()
              .min(-7)
              .max(14)
              .describe("Of the chord's tones from its root above `low`: 0 is the root."),
            velocity: share.optional(),
            steps: z.number().min(0.25).max(MOST_STEPS).optional().describe('How long it is held.'),
          }),
        )
        .min(1)
        .max(MOST_NOTES),
      chance: share.optional().describe('Of each note, the first left out: 1 plays them all.'),
    })
    .describe('The same steps in each bar, on the tones of its chord: basses, broken chords, strums.'),
  z
    .strictObject({
      kind: z.literal('melody'),
      low,
      high,
      steps: z.array(step).min(1).max(MOST_STEPS).describe('Where notes may begin.'),
      chance: share,
      phrase: z.int().min(1).max(8).describe('Bars of a phrase. It comes back, slightly changed.'),
    })
    .describe('A tune on the pentatonic tones.'),
  z
    .strictObject({ kind: z.literal('pings'), low, high, chance: share.describe('At each beat.') })
    .describe('Single notes, here and there.'),
  z
    .strictObject({
      kind: z.literal('beat'),
      hits: z
        .array(
          z.strictObject({
            at: step,
            which: z.int().min(0).max(11).optional().describe("Which of the drum's sounds."),
            velocity: share.optional(),
          }),
        )
        .min(1)
        .max(MOST_NOTES),
      chance: share.optional(),
    })
    .describe('Drums, blocks and shakers.'),
]);
export type Part = z.infer<typeof partSchema>;
/**
 * A kind that the union lacks fails to compile here instead of giving `never`.
 */
export type PartOf<Kind extends Part['kind']> = Extract<Part, { kind: Kind }>;
