import { z } from 'zod';
import { kindWords, OPERATIONAL } from './kindWords.ts';
import type { TypedWake } from './wake.ts';

/** What the wakes about missing answers refer to, whichever message they name. */
export const ANSWER_MISSING_REF = 'answer-missing';
export const ANSWER_MISSING_OPENING = `${OPERATIONAL} The user has no answer to their message`;
export const TAKEN_BACK_OPENING = `${OPERATIONAL} The user took back their message`;

const caused = z.object({
  tool: z.string(),
  /** The task that it touched, or another thing by its id. */
  task: z.object({ id: z.string(), key: z.string(), title: z.string() }).optional(),
  ref: z.string().optional(),
});

const takenBack = {
  askId: z.string(),
  excerpt: z.string(),
  /** An ISO time. */
  sentAt: z.string(),
  caused: z.array(caused).readonly(),
  /** The beginning of the message that replaced it. */
  replacement: z.string().optional(),
};
export type TakenBackFacts = z.infer<z.ZodObject<typeof takenBack>>;

/** What becomes of a message that was not answered, or that was taken back. */
export const ANSWER_WORDS = {
  'answer-missing': kindWords(
    { askId: z.string(), excerpt: z.string() },
    ({ askId, excerpt }) =>
      `${ANSWER_MISSING_OPENING} ${askId}: "${excerpt}"\n` +
      'Show them the answer now, on a card or with an emote and closing words. In this turn you may only show and look things up: start, change and steer nothing.',
  ),
  'taken-back': kindWords(takenBack, takenBackWords),
};

/** Asks once more for the answer to one message. */
export function answerMissingWake(askId: string, excerpt: string): TypedWake {
  return { facts: { kind: 'answer-missing', askId, excerpt } };
}

function takenBackWords({ askId, excerpt, sentAt, caused, replacement }: TakenBackFacts): string {
  const lines = [`${TAKEN_BACK_OPENING} ${askId}, sent at ${sentAt}: "${excerpt}".`];
  if (replacement !== undefined) lines.push(`They replaced it with a new message: "${replacement}".`);
  if (caused.length === 0) lines.push('It caused nothing that has to be undone.');
  else {
    lines.push(
      'Undo what you did for it, as far as nothing else needs it, and end with one sentence that says what you undid:',
      ...caused.map((each) => `- ${causedWords(each)}`),
    );
  }
  return lines.join('\n');
}

function causedWords({ tool, task, ref }: z.infer<typeof caused>): string {
  if (task) return `${tool} on task ${task.id} (${task.key} "${task.title}")`;
  return ref === undefined ? tool : `${tool} on ${ref}`;
}
