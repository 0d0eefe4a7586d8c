import { z } from 'zod';
import { taskBrowserFactSchema } from '../browser/taskBrowser.ts';
import { CARD_AUTHORS } from '../cards/card.ts';
import { modelReasonSchema } from '../words/modelReason.ts';
import { taskCostSchema } from './costLimit.ts';
import { REASONING_LEVELS } from './crewChoices.ts';
import { startAttemptSchema, startNoticeSchema, taskClosingSchema, taskPlanSchema } from './task.ts';
import { taskActivityRowSchema } from './taskActivity.ts';
import { taskViewSchema } from './taskBoard.ts';
import { taskWaitChainSchema, taskWaitSchema } from './taskWait.ts';
import { DELIVERABLES, INTELLIGENCE_LEVELS, RIGORS } from './workShape.ts';

const namedTask = z.object({ id: z.string(), key: z.string(), title: z.string() });
export type NamedTask = z.infer<typeof namedTask>;

const allowance = z.union([
  z.object({ ok: z.literal(true) }),
  z.object({ ok: z.literal(false), text: z.string() }),
]);

/** What a drop of the task would take along. */
export const dropEffectsSchema = z.object({
  /** Its open parts. */
  parts: z.array(namedTask),
  /** The tasks that wait for it, and would wait for ever. */
  waiting: z.array(namedTask),
  /** The work that runs in it or in its parts. */
  underway: z.array(namedTask),
});
export type DropEffects = z.infer<typeof dropEffectsSchema>;

/** A part of a task, also one that closed so long ago that the board has forgotten it. */
const taskPartSchema = taskViewSchema.pick({
  ...{ id: true, key: true, title: true, status: true, activity: true, closedReason: true, closedAt: true },
  ...{ startPolicy: true, flags: true, waitingCardId: true, children: true },
});
export type TaskPart = z.infer<typeof taskPartSchema>;

/** Everything that a task's record shows. A field whose owner isn't there yet is absent. */
export const taskDetailSchema = taskViewSchema.extend({
  /** The whole of what the work came to. */
  outcome: z.string().optional(),
  /** The task that it is a part of. */
  parent: namedTask.optional(),
  parts: z.array(taskPartSchema),
  /** What the task hands back, and what is asked of it on the way, by itself or by its project. */
  deliverable: z.enum(DELIVERABLES),
  merging: z.enum(['alone', 'asks-first']),
  care: z.enum(RIGORS),
  activityLog: z.array(taskActivityRowSchema),
  plan: taskPlanSchema.optional(),
  dropEffects: dropEffectsSchema.optional(),
  closing: taskClosingSchema.optional(),
  /** For work that a crewmate filed: why, on which task it was found, and what the steerwright made of it. */
  filing: z.object({ why: z.string(), originKey: z.string(), verdict: z.string().nullable() }).optional(),
  moves: z.record(z.string(), allowance).optional(),
  cards: z.array(
    z.object({
      id: z.string(),
      title: z.string(),
      author: z.enum(CARD_AUTHORS),
      state: z.enum(['open', 'closed']),
      at: z.number(),
    }),
  ),
  /** The captain's messages that reached the task. */
  asks: z.array(z.object({ id: z.string(), text: z.string(), at: z.number() })),
  /** What the crewmate last ran into, in plain words. */
  problem: z.string().optional(),
  /** Absent until something was spent. */
  cost: taskCostSchema.optional(),
  /** The key of the task that took its place. */
  replacedBy: z.string().optional(),
  startAttempt: startAttemptSchema.optional(),
  /** Why the last start did not begin. */
  startNotice: startNoticeSchema.optional(),
  branch: z.string().optional(),
  /** The outside issue that it answers. */
  issue: z.object({ number: z.number(), url: z.string().optional() }).optional(),
  /** How hard its work is, as routing read it. */
  difficulty: z.enum(INTELLIGENCE_LEVELS).optional(),
  /** Why it runs on its model, as far as the choice was recorded. */
  modelReason: modelReasonSchema.optional(),
  /** How hard its model thinks, where that was chosen for it. */
  reasoning: z.enum(REASONING_LEVELS).optional(),
  /** How its change did when it was driven live, once that was planned. */
  liveValidation: z
    .object({
      /** Saved words, in English. */
      line: z.string(),
      rows: z.array(z.object({ id: z.string(), drives: z.string(), result: z.string() })),
    })
    .optional(),
  /** Why the work began without a plan. */
  noPlan: z.string().optional(),
  /** The crewmate declared that it waits for the captain. */
  captainWait: z.boolean().optional(),
  waits: z.array(taskWaitSchema).optional(),
  /** Once the task has had a browser. */
  browser: taskBrowserFactSchema.optional(),
  waitChain: taskWaitChainSchema.optional(),
});
export type TaskDetail = z.infer<typeof taskDetailSchema>;

/** What the captain was shown before they confirmed a drop, by id, as the request names it. */
export function dropReviewOf({ parts, waiting, underway }: DropEffects): {
  readonly parts: string[];
  readonly waiting: string[];
  readonly underway: string[];
} {
  const ids = (tasks: readonly NamedTask[]) => tasks.map(({ id }) => id);
  return { parts: ids(parts), waiting: ids(waiting), underway: ids(underway) };
}
