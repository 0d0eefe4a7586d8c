import { z } from 'zod';
import { kindWords, OPERATIONAL } from './kindWords.ts';
import { wakeTask } from './tasks.ts';

/** Stands before a task's typed result wherever a model reads one. */
export const RESULT_WORDS = 'Its typed result:';

/** A task whose work is built on the reporting one's. */
const builtOnTask = z.object({
  key: z.string(),
  title: z.string(),
  status: z.string(),
  closedReason: z.string().optional(),
  /** What its change is called, such as "#12". */
  change: z.string().optional(),
});
type BuiltOnTask = z.infer<typeof builtOnTask>;

const report = {
  task: wakeTask,
  /** As the steerwright knows it: "crewmate 1". */
  crewmate: z.string(),
  /** The report's words. */
  excerpt: z.string(),
  /** When it was made: the same words again are another report. */
  at: z.number().optional(),
  /** The ids of the follow-up tasks that the turn filed, and of the cards that it showed. */
  filed: z.array(z.string()).readonly(),
  cards: z.array(z.string()).readonly(),
  /** The report was made in the middle of a turn. */
  turnGoesOn: z.boolean().optional(),
  result: z.json().optional(),
  /** What the work waits for without an end in sight, with the way out that the crewmate sees. */
  stall: z.object({ kind: z.string(), observation: z.string(), way: z.string().optional() }).optional(),
  builtOn: z.array(builtOnTask).readonly().optional(),
  /** The last reading of the checks of its change; its age is in whole minutes, when the report was made. */
  ci: z
    .object({ overall: z.string(), readAt: z.number(), ageMinutes: z.number(), head: z.string() })
    .optional(),
};

/** What crewmates report. */
export const REPORT_WORDS = {
  report: kindWords(report, reportWords),
  'review-verdict': kindWords(
    {
      /** The review, not the work that it is about. */
      task: wakeTask,
      crewmate: z.string(),
      verdict: z.string(),
      findings: z.string(),
      at: z.number().optional(),
    },
    ({ task, crewmate, verdict, findings }) =>
      `${OPERATIONAL} ${crewmate} reported on review task ${task.id} "${task.title}": verdict: ${verdict}\n${findings}`,
  ),
};

/** The tasks built on a reporting one, as its wake names them. */
export function wakeBuiltOn(
  tasks: readonly (Pick<BuiltOnTask, 'key' | 'title' | 'status'> & {
    readonly closedReason?: string | null | undefined;
    readonly change?: { readonly label?: string | undefined } | undefined;
  })[],
): readonly BuiltOnTask[] {
  return tasks.map(({ key, title, status, closedReason, change }) => ({
    key,
    title,
    status,
    ...(closedReason && { closedReason }),
    ...(change?.label && { change: change.label }),
  }));
}

function reportWords(facts: z.infer<z.ZodObject<typeof report>>): string {
  const { task, crewmate, excerpt, cards, turnGoesOn, result, stall, builtOn = [], ci } = facts;
  const lines = [`${OPERATIONAL} ${crewmate} reported on task ${task.id} "${task.title}": ${excerpt}`];
  if (result !== undefined) lines.push(`${RESULT_WORDS} ${JSON.stringify(result)}`);
  if (turnGoesOn && cards.length === 0)
    lines.push(
      "Its crewmate's turn goes on after this report and it has shown no card yet: its card is still coming.",
    );
  if (stall?.way !== undefined)
    lines.push(
      `Its work is stuck: ${stall.observation}`,
      `The way out that it sees: ${stall.way}`,
      'Decide what comes of it and record it with update_task verdict, then in the same turn read the result through tasks/crew_status or its owner.',
    );
  if (builtOn.length > 0) lines.push('Work built on this task:', ...builtOn.map(builtOnLine));
  if (ci)
    lines.push(
      `The app's recorded checks: ${ci.overall} (read ${ci.ageMinutes} min ago, head ${ci.head.slice(0, 7)}); a merge rechecks them fresh.`,
    );
  return lines.join('\n');
}

function builtOnLine({ key, title, status, closedReason, change }: BuiltOnTask): string {
  const state = [status, closedReason, change && `change ${change}`].filter(Boolean).join(', ');
  return `- ${key} "${title}" (${state})`;
}
