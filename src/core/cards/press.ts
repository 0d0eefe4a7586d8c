import { z } from 'zod';
import { cardQuestionSchema, fitsOnePress } from '../../shared/cards/answers.ts';
import { CARD_FRAME_VALUE_MAX_BYTES } from '../../shared/cards/limits.ts';
import { type CarriedPress, carriedPressSchema } from '../../shared/cards/press.ts';
import { utf8ByteLength } from '../../shared/common/utf8.ts';
import {
  cardAnswersTooLong,
  cardAnswersUnreadable,
  cardFrameValueTooLong,
} from '../../shared/i18n/messages.ts';
import type { CardClick } from './cardClick.ts';

/** The choice can't be made, and the card stands as it was. The message is the person's sentence. */
export class CardChoiceUnavailableError extends Error {
  override readonly name = 'CardChoiceUnavailableError';
}

/** What a press on the card's own controls carries. Anything else beside it is nobody's answer. */
export function readCarried(value: unknown): CarriedPress {
  if (typeof value !== 'object' || value === null) return {};
  const carried = carriedPressSchema.safeParse(value);
  if (!carried.success) throw new CardChoiceUnavailableError(cardAnswersUnreadable());
  if (!fitsOnePress(carried.data.answers ?? [])) throw new CardChoiceUnavailableError(cardAnswersTooLong());
  return carried.data;
}

const scriptValueSchema = z.json().optional();
export type ScriptValue = z.infer<typeof scriptValueSchema>;

/** The value that a script in the card's body hands over, whatever it means. */
export function readScriptValue(value: unknown): ScriptValue {
  const read = scriptValueSchema.parse(value);
  if (read !== undefined && utf8ByteLength(JSON.stringify(read)) > CARD_FRAME_VALUE_MAX_BYTES) {
    throw new Error(cardFrameValueTooLong());
  }
  return read;
}

const submissionSchema = z.object({
  offerId: z.string().optional(),
  label: z.string().optional(),
  questions: z.array(cardQuestionSchema).optional().catch(undefined),
});

/** What the window's record of a press says of the card as it was pressed; the record is taken as it comes. */
export function pressedCard(
  submission: unknown,
): Pick<CardClick, 'pressedOffer' | 'pressedLabel' | 'pressedQuestions'> {
  const { offerId, label, questions } = submissionSchema.safeParse(submission).data ?? {};
  return { pressedOffer: offerId, pressedLabel: label, pressedQuestions: questions };
}
