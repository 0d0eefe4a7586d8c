import { z } from 'zod';
import { CONVERSE_TEXT_MAX_CHARS } from '../cards/limits.ts';
import { cardNotesSchema } from '../cards/notes.ts';
import { limitedText } from '../common/limitedText.ts';
import { pastedFilesSchema, turnImagesSchema } from './attachment.ts';
import { THROUGH_THE_COMMAND } from './through.ts';

const text = z.string().optional();

export const converseTextSchema = limitedText('text', CONVERSE_TEXT_MAX_CHARS);

/** One message of the captain, with what the window showed while they wrote it. */
export const captainTurnSchema = z.strictObject({
  text: converseTextSchema.optional(),
  images: turnImagesSchema.optional(),
  files: pastedFilesSchema.optional(),
  notes: cardNotesSchema.optional(),
  visibleCardId: text,
  pastCardId: text,
  taskId: text,
  /** The project on screen, or "all". */
  project: text,
  /** The captain's newest message, which this one takes the place of. */
  replaces: text,
  /** The project that tags are to be suggested for. */
  suggestTags: text,
});
export type CaptainTurn = z.infer<typeof captainTurnSchema>;

/** How the steerwright's answer stands beside a message. */
export const replyLineSchema = z.object({
  /** One line: the title of the card that was shown, the closing words, or what went wrong. */
  text: z.string(),
  /** The closing words whole, where the line is only their beginning. */
  words: text,
  problem: z.literal(true).optional(),
  eligibility: text,
});
export type ReplyLine = z.infer<typeof replyLineSchema>;

/** The message was taken back before any turn read it. */
const withdrawnSchema = z.object({ withdrawn: z.literal(true) });

const round = {
  askId: text,
  sentAt: z.number().optional(),
  /** The captain's words; empty for a message that was only pictures. */
  you: z.string(),
  through: z.literal(THROUGH_THE_COMMAND).optional(),
  reply: z.union([replyLineSchema, withdrawnSchema]).nullable(),
  takenBack: z.literal(true).optional(),
};

export const lastTurnRoundSchema = z.object(round);
export type LastTurnRound = z.infer<typeof lastTurnRoundSchema>;

/** The newest round of the conversation, and the one before it. */
export const lastTurnSchema = z.object({ ...round, previous: lastTurnRoundSchema.nullable() });
export type LastTurn = z.infer<typeof lastTurnSchema>;

const roundCard = z.object({ id: z.string(), title: z.string() });
const placed = { id: z.string(), at: z.number() };

/** One round of the conversation: a message, or what the captain did on a card. */
export const conversationRoundSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('message'),
    ...placed,
    ...round,
    /** A turn still has to answer it. */
    waiting: z.literal(true).optional(),
    /** The card that was shown while it was written. */
    card: roundCard.optional(),
    /** The words of the message that this one replaced. */
    replaced: text,
  }),
  z.object({ kind: z.literal('choice'), ...placed, card: roundCard, label: z.string(), you: text }),
  z.object({
    kind: z.literal('reply'),
    ...placed,
    card: roundCard,
    you: z.string(),
    reply: replyLineSchema.nullable(),
  }),
]);
export type ConversationRound = z.infer<typeof conversationRoundSchema>;

export const CONVERSATION_PAGE_MAX = 100;

export const conversationPageSchema = z.object({
  /** Oldest first. */
  rounds: z.array(conversationRoundSchema),
  /** Older rounds remain to be read. */
  more: z.boolean(),
});
export type ConversationPage = z.infer<typeof conversationPageSchema>;

/** How long after it was sent a message can be taken back. */
export const TAKE_BACK_WINDOW_MS = 60_000;

/** How taking a message back ended. */
export const takeBackResultSchema = z.discriminatedUnion('outcome', [
  /** No turn had read it. */
  z.object({ outcome: z.literal('withdrawn') }),
  /** The turn that read it was told to stop and undo. */
  z.object({ outcome: z.literal('stopping') }),
  /** The turn that acted on it had ended: another turn undoes it. */
  z.object({ outcome: z.literal('undoing') }),
  z.object({ outcome: z.literal('refused'), reason: z.enum(['past-window', 'unknown', 'taken-back']) }),
]);
export type TakeBackResult = z.infer<typeof takeBackResultSchema>;
