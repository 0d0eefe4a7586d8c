import { z } from 'zod';
import { limitedText } from '../common/limitedText.ts';
import { pastedFilesSchema, turnImagesSchema } from '../records/attachment.ts';
import { shellEffectSchema } from './actions.ts';
import { cardAnswersSchema } from './answers.ts';
import { CARD_REPLY_MAX_CHARS } from './limits.ts';
import { cardNotesSchema } from './notes.ts';

/** Where a press came from: the card's own buttons, or the document of its body. Only the first is the captain's. */
export const cardPressSourceSchema = z.enum(['chrome', 'frame']);
export type CardPressSource = z.infer<typeof cardPressSourceSchema>;

/** What a press on the card's own buttons carries of its body and its field. */
export const carriedPressSchema = z.object({
  answers: cardAnswersSchema.optional(),
  notes: cardNotesSchema.optional(),
  files: pastedFilesSchema.optional(),
  images: turnImagesSchema.optional(),
});
export type CarriedPress = z.infer<typeof carriedPressSchema>;

/** The window's own record of a press. It is only recorded, so no choice is refused over it. */
export interface CardSubmission {
  readonly id: string;
  readonly offerId?: string;
  readonly lifecycleId?: string;
  /** What the pressed button said, in English: the words of a merge follow its checks. */
  readonly label?: string;
  /** The answers were read at the press, or are the last ones that the body gave. */
  readonly reading?: 'fresh' | 'fallback';
  readonly questionsGap?: string;
}

export const cardActResultSchema = z.object({
  /** What the window does next. */
  effect: shellEffectSchema.optional(),
  /** Nothing was chosen, and the card stays up with what stands in its field. */
  stays: z.literal(true).optional(),
  /** Why the choice could not be made, in a person's words; the card stands as it was. */
  refusal: z.string().optional(),
});
export type CardActResult = z.infer<typeof cardActResultSchema>;

const replyText = limitedText('text', CARD_REPLY_MAX_CHARS);

export const cardReplySchema = z.union([
  replyText,
  z.strictObject({
    text: replyText,
    files: pastedFilesSchema.optional(),
    images: turnImagesSchema.optional(),
    notes: cardNotesSchema.optional(),
    /** What is set in the card's preview, where the captain set something. */
    settings: cardAnswersSchema.optional(),
  }),
]);
export type CardReply = z.infer<typeof cardReplySchema>;
