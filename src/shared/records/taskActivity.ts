import { z } from 'zod';
import type { TaskRelation } from './taskEvent.ts';

/** One thing that a crewmate did. */
export const taskActionLineSchema = z.object({ at: z.number(), text: z.string() });
export type TaskActionLine = Readonly<z.infer<typeof taskActionLineSchema>>;

const line = { kind: z.string(), text: z.string(), at: z.number() };

/** A minor line of a task's record, folded under a row. */
export const taskActivityLineSchema = z.object(line);
export type TaskActivityLine = Readonly<z.infer<typeof taskActivityLineSchema>>;

export const otherTaskSchema = z.object({ id: z.string(), key: z.string() });
export type OtherTask = Readonly<z.infer<typeof otherTaskSchema>>;

/** One row of a task's Activity. */
export const taskActivityRowSchema = z.object({
  ...line,
  /** The pull request's page, and the words of the row that name it. */
  change: z.object({ url: z.string(), from: z.int(), to: z.int() }).optional(),
  /** The minor lines that led to it, the oldest first. */
  folded: z.array(taskActivityLineSchema).readonly(),
  /** What the crewmate did on the way to it. */
  actions: z.array(taskActionLineSchema).readonly().optional(),
  /** The other task whose line it is. */
  from: otherTaskSchema.optional(),
});
export type TaskActivityRow = Readonly<z.infer<typeof taskActivityRowSchema>>;

/** How the other task stands to the one whose Activity is read. */
export type ActivityRelation = Extract<TaskRelation, 'part' | 'blocker' | 'follow-up' | 'replacement'>;
