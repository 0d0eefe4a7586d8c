import { z } from 'zod';
import { excerpt } from '../common/cutText.ts';
import { lastTurnRoundSchema } from './conversation.ts';
import type { Through } from './through.ts';

/** "open" until a turn that read the message ends; "failed" when that turn failed or the app closed before it. */
export const ASK_TURN_STATES = ['open', 'closed', 'failed'] as const;
export type AskTurnState = (typeof ASK_TURN_STATES)[number];

/** Whether a message was answered: judged at the end of each turn that read it. */
export const ASK_DELIVERIES = ['pending', 'held', 'retrying', 'covered', 'unresolved', 'legacy'] as const;
export type AskDelivery = (typeof ASK_DELIVERIES)[number];

/** The states that a turn's end still judges. */
export const JUDGEABLE_DELIVERY: readonly AskDelivery[] = ['pending', 'held', 'retrying'];

const DELIVERY_ACTIONS = ['card', 'work', 'record', 'reply', 'reaction'] as const;

/** What a turn did after it had read a message, or tried to do. */
export const askDeliveryEntrySchema = z.discriminatedUnion('outcome', [
  z.object({
    outcome: z.literal('action'),
    kind: z.enum(DELIVERY_ACTIONS),
    tool: z.string(),
    /** The task, card or record that it touched. */
    ref: z.string().optional(),
    at: z.number(),
  }),
  z.object({
    outcome: z.literal('refused'),
    tool: z.string(),
    reason: z.enum(['card-refused', 'crewmate-owns']),
    ref: z.string().optional(),
  }),
]);
export type AskDeliveryEntry = z.infer<typeof askDeliveryEntrySchema>;

export const askDeliveryFactsSchema = z.object({
  entries: z.array(askDeliveryEntrySchema),
  retryOf: z.string().optional(),
});
export type AskDeliveryFacts = z.infer<typeof askDeliveryFactsSchema>;

export const NO_DELIVERY_FACTS: AskDeliveryFacts = { entries: [] };

/** What stands beside a message in the conversation: an answer, a failure, or that the message was withdrawn. */
export const askReplySchema = lastTurnRoundSchema.shape.reply.unwrap();
export type AskReply = z.infer<typeof askReplySchema>;

/** A picture or a file of a message. Whoever keeps the copies knows their fields; they are saved whole. */
export const askFileSchema = z.looseObject({});
export type AskFile = z.infer<typeof askFileSchema>;

/** The tool that attached a message to its task, or the app where no action did. */
export type AskAttachedVia = `tool:${string}` | 'host:fallback';

/** One message of the captain, with what came of it. */
export interface AskRecord {
  readonly id: string;
  /** The message as it was served, with pasted files folded in. */
  readonly text: string;
  /** The typed words alone, where they differ from `text`. */
  readonly captainText: string | null;
  readonly at: number;
  readonly through: Through | null;
  readonly attachments: readonly AskFile[];
  readonly messageFiles: readonly AskFile[];
  /** The thread line that the message is, when it was typed under a card. */
  readonly typedUnder: { readonly cardId: string; readonly line: number } | null;
  /** The task that the window showed while it was written. */
  readonly hintTaskId: string | null;
  readonly taskId: string | null;
  readonly attachedVia: string | null;
  /** The question to a crewmate whose answer the message waits for. */
  readonly requestId: string | null;
  readonly turnState: AskTurnState;
  readonly delivery: AskDelivery;
  readonly deliveryFacts: AskDeliveryFacts;
  readonly noticeCardId: string | null;
  readonly reply: AskReply | null;
  readonly answerCardId: string | null;
  readonly acceptedAt: number | null;
  /** The earlier message whose thread this one goes on with. */
  readonly continues: string | null;
  /** The message that this one replaces. */
  readonly correctionOf: string | null;
  readonly takenBackAt: number | null;
}

/** How a task was tied to a message. */
export interface AskAttachment {
  readonly askId: string;
  readonly taskId: string;
  readonly via: string;
  readonly at: number;
  /** The message started the task. */
  readonly started: boolean;
  /** The message is about the task, which is not its work yet. */
  readonly tie: boolean;
}

export function ownWordsOf(ask: Pick<AskRecord, 'text' | 'captainText'>): string {
  return ask.captainText ?? ask.text;
}

const RECEIPT_LIMIT = 200;

/** A message in one short line, as other records quote it. */
export function askReceipt(ask: Pick<AskRecord, 'text' | 'captainText'>): string {
  return excerpt(ownWordsOf(ask).replace(/\s+/g, ' ').trim(), RECEIPT_LIMIT);
}
