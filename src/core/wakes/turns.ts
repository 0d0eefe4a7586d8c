import { z } from 'zod';
import { hoursOf, kindWords, OPERATIONAL } from './kindWords.ts';
import {
  aboutCrewmate,
  aboutTask,
  type WakeKeyedTask,
  type WakeTask,
  wakeKeyedTask,
  wakeTask,
} from './tasks.ts';
import type { TypedWake } from './wake.ts';

const MINUTE_MS = 60_000;

/** Where a model's runtime gave an answer to another model than the one that was asked. */
const modelMove = {
  task: wakeKeyedTask,
  /** The models, each by the name that the steerwright knows it under. */
  asked: z.string(),
  answers: z.string(),
  /** What the runtime says of the answer that its safeguards stopped. */
  category: z.string().optional(),
  /** The captain named the model that was asked. */
  named: z.boolean(),
};

/** What the steerwright does about the pull request of work that ended in the middle. */
export function leftPullWords(pull: string): string {
  return `Its pull request ${pull} stays open. If no other task takes it up, settle this one with discard, which closes it.`;
}

/** What becomes of crewmates' turns, for the steerwright. */
export const TURN_WORDS = {
  'outage-failed': kindWords(
    {
      task: wakeTask,
      crewmate: z.string(),
      error: z.string(),
      /** What the crewmate had reported in the turn by then. */
      report: z.string().optional(),
    },
    ({ task, crewmate, error, report }) =>
      `${OPERATIONAL} ${crewmate}'s turn on task ${task.id} "${task.title}" failed at the provider: ${error}\n` +
      `Its guidance is kept and tried again by itself.${report === undefined ? '' : `\n${keptReportWords(report)}`}`,
  ),
  'outage-recovered': kindWords(
    { task: wakeTask, crewmate: z.string(), failures: z.number() },
    ({ task, crewmate, failures }) =>
      `${aboutCrewmate(crewmate, task)} is answered by the provider again, after ${times(failures, 'failed turn')}. It goes on by itself.`,
  ),
  'lane-stuck': kindWords(
    {
      task: wakeTask,
      crewmate: z.string(),
      refusal: z.string(),
      refusals: z.number(),
      /** What a new conversation opens with is more than the model can read. */
      tooLong: z.literal(true).optional(),
    },
    ({ task, crewmate, refusal, refusals, tooLong }) =>
      tooLong
        ? `${aboutCrewmate(crewmate, task)} is stuck: what its conversation begins with is more than its model can read: ${refusal}\n` +
          'It is tried again, but passes only once that model reads more at a time. Tell the captain, and offer to file the work again for another model.'
        : `${aboutCrewmate(crewmate, task)} is stuck: the provider refused the same request ${refusals} times in a row with the same words: ${refusal}\n` +
          'Its guidance is kept and tried again, but the same request will hardly pass. Steer the crewmate with another approach, or interrupt it.',
  ),
  'task-failed': kindWords(
    {
      task: wakeTask,
      error: z.string(),
      /** The task's pull request, which nobody closes by itself: another attempt may go on with it. */
      pull: z.string().optional(),
    },
    ({ task, error, pull }) =>
      `${aboutTask(task)} failed: ${error}${pull === undefined ? '' : `\n${leftPullWords(pull)}`}`,
  ),
  'turn-quiet': kindWords(
    { task: wakeTask, crewmate: z.string(), quietMs: z.number() },
    ({ task, crewmate, quietMs }) =>
      `${aboutCrewmate(crewmate, task)} has produced no events for ${Math.floor(quietMs / MINUTE_MS)} minutes; it may be stuck. You can steer or interrupt it.`,
  ),
  'turn-long': kindWords(
    { task: wakeTask, crewmate: z.string(), turnMs: z.number() },
    ({ task, crewmate, turnMs }) =>
      `${aboutCrewmate(crewmate, task)} has been on one turn for ${hoursOf(turnMs)} hours.`,
  ),
  'guidance-set-aside': kindWords(
    { task: wakeTask, attempts: z.number(), guidance: z.string() },
    ({ task, attempts, guidance }) =>
      `${OPERATIONAL} guidance for task ${task.id} "${task.title}" could not be delivered after ${attempts} attempts and was set aside: ${guidance}. You can interrupt the task or spawn a follow-up.`,
  ),
  'steer-unread': kindWords(
    { task: wakeTask, crewmate: z.string(), words: z.string() },
    ({ task, crewmate, words }) =>
      `${aboutCrewmate(crewmate, task)} has not read what was said to it in its running turn. It is kept, and opens the crewmate's next turn: ${words}`,
  ),
  'possible-repetition': kindWords(
    {
      task: wakeTask,
      notice: z.object({
        tool: z.string(),
        count: z.number(),
        /** "unknown" where nobody says whether the calls failed. */
        outcome: z.enum(['failed', 'done', 'unknown']),
      }),
      /** What the task has cost by now. */
      usage: z.object({ usd: z.number() }).optional(),
    },
    ({ task, notice: { tool, count, outcome }, usage }) => {
      const cost = usage && usage.usd > 0 ? ` The task has cost $${usage.usd.toFixed(2)} by now.` : '';
      const came =
        outcome === 'failed'
          ? 'every one of those calls failed with the same error'
          : 'each of them came to the same result';
      return `${aboutTask(task)} may go round in circles: its crewmate made the same call of ${tool} ${count} times in a row, and ${came}.${cost} Look what it is at, and steer it with another approach where it is stuck. Some waits look like that too.`;
    },
  ),
  'model-moved': kindWords(modelMove, ({ task, asked, answers, category, named }) => {
    const stopped = category === undefined ? '' : ` (${category})`;
    const chosen = named
      ? `The captain named ${asked}.`
      : `The app's routing chose ${asked}; the captain named no model.`;
    return (
      `${OPERATIONAL} ${task.key} "${task.title}" now answers on ${answers}, not on ${asked}, the model it asked for: ` +
      `Claude Code moved it after ${asked}'s safeguards stopped a reply${stopped}. ${chosen}`
    );
  }),
};

/** The first failure of an outage; the report is what the failed turn had reported. */
export function outageFailedWake(
  task: WakeTask & { readonly crewmate: string },
  error: string,
  report?: string,
): TypedWake {
  const { id, title, crewmate } = task;
  return { facts: { kind: 'outage-failed', task: { id, title }, crewmate, error, report } };
}

/** One outage's failure is told once. */
export const outageFailedOnce = (since: number) => `outage-failed:${since}`;

export function recoveredWake(task: WakeTask & { readonly crewmate: string }, failures: number): TypedWake {
  const { id, title, crewmate } = task;
  return { facts: { kind: 'outage-recovered', task: { id, title }, crewmate, failures } };
}

/** Told once for each model that a task's crewmate is moved to. */
export function modelMovedWake(
  task: WakeKeyedTask,
  move: Omit<z.infer<z.ZodObject<typeof modelMove>>, 'task'>,
): TypedWake {
  return { facts: { kind: 'model-moved', task, ...move }, once: `model-moved:${move.asked}:${move.answers}` };
}

/** Begins a crewmate's turn again that the app's end cut, where that turn had carried no words. */
export const CUT_TURN_WORDS =
  'The app restarted while you were at work. Look how far you came, and go on from there.';

/** Names to the steerwright a report that was made in a turn that failed afterwards. */
export function keptReportWords(report: string): string {
  return `It had reported in that turn, and the report is kept: ${report}`;
}

/** Opens a crewmate's turn after one that failed once it had reported. */
export function keptReportNote(report: string): string {
  return (
    'Your last turn failed after you had reported. The report is kept:\n' +
    `${report}\n` +
    'Check it first, against what is there now. Report again only what has changed, and repeat nothing that the failed turn did without a look at what came of it.'
  );
}

function times(count: number, what: string): string {
  return `${count} ${what}${count === 1 ? '' : 's'}`;
}
