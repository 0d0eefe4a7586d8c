import { z } from 'zod';
import { THROUGH_THE_COMMAND } from '../records/through.ts';
import { cardAnswerSchema, cardAnswersSchema } from './answers.ts';
import { CARD_AUTHORS, cardSchema } from './card.ts';
import { cardNotesSchema } from './notes.ts';

/** A place in a revised card that the window can jump to. */
export const revisionTargetSchema = z.object({
  label: z.string(),
  region: z.enum(['title', 'body', 'buttons']),
  /** Where it starts in the body. */
  start: z.int().optional(),
});
export const cardRevisionLinksSchema = z.object({
  targets: z.array(revisionTargetSchema),
  /** How many parts are gone, which have no place to jump to. */
  removed: z.int(),
});
export type RevisionTarget = z.infer<typeof revisionTargetSchema>;
export type CardRevisionLinks = z.infer<typeof cardRevisionLinksSchema>;

export const CARD_VOICES = ['captain', ...CARD_AUTHORS] as const;

/** One line of a card's thread. */
export const cardMessageSchema = z.object({
  id: z.int(),
  cardId: z.string(),
  who: z.enum(CARD_VOICES),
  text: z.string(),
  at: z.number(),
  /** The parts of the card that the captain pointed at. */
  notes: cardNotesSchema.optional(),
  /** What the captain had set in the card's preview. */
  settings: cardAnswersSchema.optional(),
  through: z.literal(THROUGH_THE_COMMAND).optional(),
  /** A writer other than the card's author. */
  contributor: z
    .object({ actor: z.enum(CARD_AUTHORS), taskId: z.string().optional(), label: z.string() })
    .optional(),
  /** The captain's message that this line answers. */
  answersMessage: z.int().optional(),
  /** Written after the card closed. */
  clarification: z.literal(true).optional(),
  revision: cardRevisionLinksSchema.optional(),
});
export type CardMessage = z.infer<typeof cardMessageSchema>;

export const cardThreadSchema = z.object({ cardId: z.string(), messages: z.array(cardMessageSchema) });
export type CardThread = z.infer<typeof cardThreadSchema>;

/** How a card left the stack. */
export const cardEndingSchema = z.object({
  /** "chose" for a choice, else how it left, such as "author-withdrawal". */
  how: z.string(),
  /** Who ended it; "frame" for a choice that the body's own script made. */
  by: z.enum([...CARD_VOICES, 'frame']),
  at: z.number(),
  actionId: z.string().optional(),
  answers: z.array(cardAnswerSchema).optional(),
});
export type CardEnding = z.infer<typeof cardEndingSchema>;

/** A card that left the stack, as it last stood. */
export const pastCardSchema = cardSchema.extend({ ending: cardEndingSchema });
export type PastCard = z.infer<typeof pastCardSchema>;
