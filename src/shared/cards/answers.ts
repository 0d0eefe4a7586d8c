import { z } from 'zod';
import { utf8ByteLength } from '../common/utf8.ts';
import { CARD_ANSWERS_MAX_BYTES, CARD_MAX_ANSWERS } from './limits.ts';

/** The name under which the words of a card's own field ride a press. */
export const ANYTHING_ELSE_ANSWER = 'anything_else';

/** One answer of a press. */
export const cardAnswerSchema = z.strictObject({
  /** The question's name in the card's body. */
  name: z.string(),
  /** What was picked; empty for words alone. */
  values: z.array(z.string()),
  /** False for a recommended pick that was left as it was. */
  changed: z.boolean(),
  written: z.string().optional(),
});
export const cardAnswersSchema = z.array(cardAnswerSchema);
export type CardAnswer = z.infer<typeof cardAnswerSchema>;

/** Why a question could not be read whole from the card's body. */
const questionGap = z.string();

/** One question as a card's body asked it. */
export const cardQuestionSchema = z.object({
  name: z.string(),
  kind: z.string(),
  control: z.string(),
  prompt: z.string().optional(),
  /** What the prompt was read from, such as "legend". */
  promptBasis: z.string().optional(),
  options: z.array(z.object({ value: z.string(), label: z.string() })),
  defaultBasis: z.enum(['authored', 'none']),
  required: z.boolean(),
  gaps: z.array(questionGap),
  complete: z.boolean(),
});
export type CardQuestion = z.infer<typeof cardQuestionSchema>;

/** The answers with the field's words as one more, which is left out while the field is empty. */
export function withAnythingElse(answers: readonly CardAnswer[], words: string): CardAnswer[] {
  if (words === '') return [...answers];
  return [...answers, { name: ANYTHING_ELSE_ANSWER, values: [], changed: true, written: words }];
}

/** Whether the answers are few and short enough for one press. */
export function fitsOnePress(answers: readonly CardAnswer[]): boolean {
  return (
    answers.length <= CARD_MAX_ANSWERS && utf8ByteLength(JSON.stringify(answers)) <= CARD_ANSWERS_MAX_BYTES
  );
}
