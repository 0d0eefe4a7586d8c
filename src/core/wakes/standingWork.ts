/*
 * Turns a list of tasks that nothing will move into facts a wake can carry, and those facts into
 * text. KIND_WORDS is the one source for both the kinds the schema accepts and their phrases, so
 * adding a key there extends the two together.
 */
import { z } from 'zod';
import { formatDurationShort } from '../../shared/common/duration.ts';
import { fieldNames } from '../../shared/common/fieldNames.ts';
import { wakeKeyedTask } from './tasks.ts';

const KIND_WORDS = {
  'open-ended-wait': 'its crewmate reported that the work stands still',
  'long-hold': 'it is held until a later day',
  parked: 'it was parked behind other work',
  'set-aside': 'it was put aside for later',
} as const;
/** Why a task stands with nothing due to move it. */
export type StandingKind = keyof typeof KIND_WORDS;

/** The standing list as a wake carries it. */
export const standingWorkFacts = z.object({
  rows: z
    .array(
      z.object({
        task: wakeKeyedTask,
        kind: z.enum(fieldNames(KIND_WORDS)),
        waitedMs: z.number(),
        prerequisitesClosed: z.boolean(),
      }),
    )
    .readonly(),
  /** How many others there are. */
  more: z.number(),
});
export type StandingWorkFacts = z.infer<typeof standingWorkFacts>;

export function standingWorkText({ rows, more }: StandingWorkFacts): string {
  const lines = rows.map(({ task, kind, waitedMs, prerequisitesClosed }) => {
    // Closed prerequisites outrank the kind: a 'parked' row with prerequisitesClosed true no
    // longer says that it was parked behind other work.
    const why = prerequisitesClosed
      ? 'all that it was parked behind has closed, and nothing starts it by itself'
      : KIND_WORDS[kind];
    return `- ${task.key} "${task.title}": ${why}. It has waited for ${formatDurationShort(waitedMs)}.`;
  });
  // With more at 0 the closing line is left out; two rows and more at 3 give four lines.
  return ['Standing work, what is new first:', ...lines, ...(more > 0 ? [`- and ${more} more`] : [])].join(
    '\n',
  );
}
