import { z } from 'zod';
import { ANYTHING_ELSE_ANSWER, cardQuestionSchema } from '../../../../shared/cards/answers.ts';
import { utf8ByteLength } from '../../../../shared/common/utf8.ts';
import { type CardReading, cardReadingSchema } from '../../state/cards/cardAnswers.ts';

/** The most that the questions of a body take in the record of a press, as the UTF-8 of their JSON. */
const CARD_QUESTIONS_MAX_BYTES = 64 * 1024;

const answersSchema = cardReadingSchema.omit({ questions: true, questionsGap: true });
const askedSchema = z.object({ questions: z.unknown() });
const questionsSchema = z.array(cardQuestionSchema);

/**
 * What a body told of its answers. Questions that can't be recorded are left out, and why is said. The name of the card's
 * own field is the person's: a script of the body can't put words into their mouth.
 */
export function readingFrom(told: unknown): CardReading | undefined {
  const read = answersSchema.safeParse(told);
  if (!read.success) return undefined;
  const answers = {
    ...read.data,
    answers: read.data.answers.filter(({ name }) => name !== ANYTHING_ELSE_ANSWER),
  };
  const questions = questionsSchema.safeParse(askedSchema.safeParse(told).data?.questions);
  if (!questions.success) return { ...answers, questionsGap: 'invalid' };
  const isTooLarge = utf8ByteLength(JSON.stringify(questions.data)) > CARD_QUESTIONS_MAX_BYTES;
  return isTooLarge ? { ...answers, questionsGap: 'too-large' } : { ...answers, questions: questions.data };
}
