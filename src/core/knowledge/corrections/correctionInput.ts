import { z } from 'zod';
import { CAPTAIN_WORDS_KINDS } from '../../cards/captainWords.ts';

/** What the captain decides on, and where it would be kept. */
const offerSchema = z.object({
  cardId: z.string(),
  keepActionId: z.string(),
  declineActionId: z.string(),
  /** With the prefix by which agents know a direction. */
  directionId: z.string(),
  /** The repository through which the direction's project is known. */
  projectId: z.string(),
  text: z.string(),
  /** The revision that the direction has once this is saved. */
  savedRevision: z.int(),
});
export type CorrectionOffer = z.infer<typeof offerSchema>;

const named = z.object({ id: z.string(), key: z.string().nullable(), title: z.string() });

/** Words of the captain's that may correct how work is done, with all that came of them so far. Saved data. */
export const correctionInputSchema = z.object({
  source: z.object({
    /** Names the message: it is the source of one correction at most. */
    key: z.string(),
    kind: z.enum(CAPTAIN_WORDS_KINDS),
    askId: z.string().optional(),
    at: z.number(),
  }),
  words: z.string(),
  /** What the captain had before them. */
  context: z.object({
    project: named.optional(),
    task: named.optional(),
    /** The card that the words answer. */
    card: z.string().optional(),
    latestReply: z.string().optional(),
    /** The captain's message before this one. */
    earlier: z.string().optional(),
    unavailable: z.literal(true).optional(),
  }),
  offer: offerSchema.optional(),
  /** The line under the offer's card in which the captain asked to keep it. */
  explicitSourceId: z.int().optional(),
  /** The captain chose to keep it. */
  selected: z.literal(true).optional(),
  /** How often the steerwright was asked to save it in vain, and when it is asked again. */
  unsaved: z.int().optional(),
  askAgainAt: z.number().optional(),
});
export type CorrectionInput = z.infer<typeof correctionInputSchema>;
