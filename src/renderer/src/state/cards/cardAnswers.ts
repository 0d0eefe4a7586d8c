import { z } from 'zod';
import { cardAnswersSchema, cardQuestionSchema } from '../../../../shared/cards/answers.ts';
import { keep, readKept, type WindowStorage } from '../../common/windowStorage.ts';

/** What a card's body last told of the answers picked in it. */
export const cardReadingSchema = z.object({
  /** How many questions have an answer, of how many. */
  answered: z.int(),
  of: z.int(),
  /** How many answers differ from the recommended ones. */
  changed: z.int(),
  /** How many answers hold a pick. */
  picked: z.int(),
  answers: cardAnswersSchema,
  questions: z.array(cardQuestionSchema).optional(),
  /** Why the questions could not be told. */
  questionsGap: z.string().optional(),
});
export type CardReading = z.infer<typeof cardReadingSchema>;

/** The readings by their cards. */
export type CardReadings = Readonly<Record<string, CardReading>>;

const KEY = 'ambrovex.cardAnswers.';

/** Keeps the saved copy in step with every reading that the shell takes or drops. */
export function mirrorCardAnswers(storage: WindowStorage, now: CardReadings, before: CardReadings): void {
  if (now === before) return;
  for (const cardId of Object.keys(before)) {
    if (!now[cardId]) storage.removeItem(KEY + cardId);
  }
  for (const [cardId, reading] of Object.entries(now)) {
    if (reading !== before[cardId]) keep(storage, KEY + cardId, reading);
  }
}

/** The answers picked before the last restart. */
export function savedCardAnswers(storage: WindowStorage): CardReadings {
  const keys = Array.from({ length: storage.length }, (_, place) => storage.key(place) ?? '');
  const readings = keys
    .filter((key) => key.startsWith(KEY))
    .flatMap((key) => {
      const reading = readKept(storage, key, cardReadingSchema);
      return reading ? [[key.slice(KEY.length), reading] as const] : [];
    });
  return Object.fromEntries(readings);
}
