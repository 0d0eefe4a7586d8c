import { z } from 'zod';
import { cardAnswersSchema, cardQuestionSchema } from '../../../shared/cards/answers.ts';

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

/** The window's own storage, which outlives a restart. */
export type WindowStorage = Pick<Storage, 'getItem' | 'key' | 'length' | 'removeItem' | 'setItem'>;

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

/** A full storage costs the answers their next restart, and nothing now. */
function keep(storage: WindowStorage, key: string, reading: CardReading): void {
  try {
    storage.setItem(key, JSON.stringify(reading));
  } catch (error) {
    console.error('[window] the answers picked in a card could not be kept:', error);
  }
}

/** The answers picked before the last restart. What can't be read is left out. */
export function savedCardAnswers(storage: WindowStorage): CardReadings {
  const keys = Array.from({ length: storage.length }, (_, place) => storage.key(place) ?? '');
  return Object.fromEntries(
    keys
      .filter((key) => key.startsWith(KEY))
      .flatMap((key) => {
        const reading = parseReading(storage.getItem(key));
        return reading ? [[key.slice(KEY.length), reading]] : [];
      }),
  );
}

function parseReading(text: string | null): CardReading | undefined {
  try {
    return cardReadingSchema.safeParse(JSON.parse(text ?? '')).data;
  } catch {
    return undefined;
  }
}
