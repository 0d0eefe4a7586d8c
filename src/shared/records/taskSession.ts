import { z } from 'zod';

const text = z.string().nullable();

/** Where and on what a conversation ran. */
const facts = {
  conversation: z.string(),
  file: text,
  computer: text,
  device_id: text,
  provider: text,
  model: text,
  account_id: text,
};

/** A conversation that a task's crewmate had. */
export const taskSessionSchema = z.object({
  ...facts,
  resume_token: z.string(),
  opened_at: z.number(),
  last_at: z.number(),
  /** How its latest use began, such as "resume". */
  began: text,
});
export type TaskSession = z.infer<typeof taskSessionSchema>;

/** What was seen of a conversation at one moment. Observations are added and never changed. */
export const taskSessionObservationSchema = z.object({ ...facts, began: text, observed_at: z.number() });
export type TaskSessionObservation = z.infer<typeof taskSessionObservationSchema>;

export interface TaskSessionObservationRecord extends TaskSessionObservation {
  readonly id: string;
  readonly taskId: string;
  /** Counts the task's observations. */
  readonly seq: number;
}

/**
 * A conversation's name out of what resumes it: the name of its file without its ending, which travels with the
 * conversation, or the id itself.
 */
export function conversationOf(resumeToken: string): string {
  return (resumeToken.split(/[/\\]/).at(-1) ?? resumeToken).replace(/\.jsonl$/, '');
}
