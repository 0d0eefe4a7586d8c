import { z } from 'zod';
import { contractChange } from '../contract/contractChanges.ts';
import { cardAnswersSchema } from './answers.ts';
import { cardNotesSchema } from './notes.ts';

/** What a home lists that keeps drafts; another is neither asked for them nor sent any. */
export const CARD_DRAFTS = contractChange('card-drafts');

/** What the captain has put on an open card and not sent yet, the same in every window. */
export const cardDraftSchema = z.object({
  cardId: z.string(),
  /** The opening of the card that it belongs to; absent on a card from before openings were kept. */
  lifecycle: z.string().optional(),
  /** One higher with each change that was taken. */
  revision: z.int().min(0),
  answers: cardAnswersSchema,
  words: z.string().nullable(),
  notes: cardNotesSchema,
});
export type CardDraft = z.infer<typeof cardDraftSchema>;

/** What one window changed, each part only where it did. */
export const cardDraftChangeSchema = z.strictObject({
  /** The revision that the window last took. */
  since: z.int().min(0),
  lifecycle: z.string().optional(),
  answers: cardAnswersSchema.optional(),
  words: z.string().optional(),
  notes: cardNotesSchema.optional(),
});
export type CardDraftChange = z.infer<typeof cardDraftChangeSchema>;

/**
 * The whole draft as the home keeps it now: a part of the change was taken when the draft holds what was sent. Or why
 * nothing of the change was kept.
 */
export const cardDraftResultSchema = z.union([
  cardDraftSchema,
  z.object({ refused: z.enum(['closed', 'too-large']) }),
]);
export type CardDraftResult = z.infer<typeof cardDraftResultSchema>;
