import { z } from 'zod';
import { taskBrowserHandleSchema } from '../browser/taskBrowser.ts';
import { saidPartSchema, saidSchema } from '../i18n/saidSchema.ts';
import { cardActionSchema } from './actions.ts';
import { LIVE_ATTACHMENT_LABEL_MAX } from './limits.ts';
import { secretFormSchema } from './secretForm.ts';

/** The author line of the steerwright's cards, and of the notes that the app raises in its name. */
export const STEERWRIGHT_CARD_META = 'steerwright';

/**
 * The bands of the stack; a higher one stands earlier. What keeps the steerwright itself from answering comes
 * first, notes come below every decision.
 */
export const HOST_CARD_PRIORITY = 40;
export const DECISION_CARD_PRIORITY = 30;
export const NOTE_CARD_PRIORITY = 15;

export const CARD_AUTHORS = ['steerwright', 'crewmate', 'host'] as const;
export type CardAuthor = (typeof CARD_AUTHORS)[number];

export const CARD_WIDTHS = ['regular', 'wide', 'full'] as const;
export type CardWidth = (typeof CARD_WIDTHS)[number];

/**
 * What a card in a thread waits for: its author's answer, or, once an answer or a revision is written, the end of
 * its writer's turn.
 */
export const cardAwaitingSchema = z.enum(['answer', 'close-out']);
export type CardAwaiting = z.infer<typeof cardAwaitingSchema>;

const yes = z.literal(true).optional();
const text = z.string().optional();
const time = z.number().optional();

/** A picture that the body shows, by the name of its own copy. */
export const cardPictureSchema = z.object({
  id: z.string(),
  /** Absent on a picture saved before digests were kept. */
  sha256: text,
  alt: z.string(),
  width: z.number(),
  height: z.number(),
  group: z.number().optional(),
  /** The recording whose poster this picture is. */
  demo: z.object({ id: z.string(), kind: z.enum(['mp4', 'gif']) }).optional(),
});
export type CardPicture = z.infer<typeof cardPictureSchema>;

export const liveAttachmentSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('browser'),
    label: z.string().max(LIVE_ATTACHMENT_LABEL_MAX),
    taskId: z.string(),
    ...taskBrowserHandleSchema.shape,
    /** The crewmate hands its browser to the captain. */
    handoff: z.boolean().optional(),
  }),
  /** A page file of the task's project. */
  z.object({ kind: z.literal('page'), taskId: z.string(), path: z.string() }),
]);
export type LiveAttachment = z.infer<typeof liveAttachmentSchema>;

/** What changed between the version the captain last looked at and the one shown. */
export const cardChangesSchema = z.object({
  at: z.number(),
  added: z.int(),
  removed: z.int(),
  rewritten: z.boolean(),
  /** Where each new part starts in the shown body, in order. */
  marks: z.array(z.int()),
});
export type CardChanges = z.infer<typeof cardChangesSchema>;

export const riskDeclarationSchema = z.object({
  declared: z.record(z.string(), z.object({ level: z.enum(['low', 'medium', 'high']), why: z.string() })),
});
export type RiskDeclaration = z.infer<typeof riskDeclarationSchema>;

/** What the captain must do after the merge. */
export const requiredActionSchema = z.object({
  label: z.string(),
  how: text,
  /** Done by the captain's word, or seen done by the version that a device runs. */
  completion: z.enum(['manual', 'device-version']).optional(),
  /** The task that asked for it. */
  sourceId: text,
  corrections: z.array(z.object({ label: z.string(), reason: z.string() })).optional(),
});
export type RequiredAction = z.infer<typeof requiredActionSchema>;

export const afterMergeStepSchema = z.object({
  title: z.string(),
  goal: z.string(),
  /** The keys of the tasks it waits for. */
  waitsFor: z.array(z.string()),
});
export type AfterMergeStep = z.infer<typeof afterMergeStepSchema>;

/** A card that its author closed after the captain had seen it. */
export const cardEndedSchema = z.object({ at: z.number(), by: z.enum(CARD_AUTHORS), reason: text });
export type CardEnded = z.infer<typeof cardEndedSchema>;

/**
 * A question, an approval, an answer or a note in front of the captain. Optional fields are absent when they are
 * not set, and a write replaces the whole record: what it leaves out is gone.
 */
export const cardSchema = z.strictObject({
  /** Who raised the card is read off its id. */
  id: z.string(),
  taskId: text,
  author: z.enum(CARD_AUTHORS),
  /** Its band in the stack; the higher band stands earlier. */
  priority: z.int(),
  /** Plain words, never markup. */
  title: z.string(),
  /** The title where it is the app's own words; `title` is then its English. */
  titleSaid: saidSchema.optional(),
  /** The author line drawn on the card. */
  meta: z.string(),
  /** An HTML fragment; empty only where a saved story is shown instead. */
  body: z.string(),
  /** In footer order; none on a note. */
  actions: z.array(cardActionSchema),
  status: z.enum(['ready', 'streaming']),
  createdAt: z.number(),
  /** One opening of the card: raised again after it left the stack, it starts another. */
  lifecycleId: text,
  /** The version that the stack offers now. */
  offerId: text,
  /** The captain has looked at the card in this opening; a revision does not clear it. */
  seen: z.boolean().optional(),
  currentUpdateId: text,
  currentUpdateSeen: z.boolean().optional(),
  changes: cardChangesSchema.optional(),
  awaiting: cardAwaitingSchema.optional(),
  /** When the captain last replied under the card. */
  sentBackAt: time,
  /** Who answers a reply under it, on a card that another raised for a task. */
  answeredBy: z.literal('crewmate').optional(),
  /** A recorded note that takes no reply. */
  replies: z.literal(false).optional(),
  answering: yes,
  asking: yes,
  /** Its choice lets the task's work go on, so the answer is no result of the task. */
  continues: yes,
  /** One action's yes is a standing allowance. */
  allows: z.object({ action: z.string(), covers: z.string() }).optional(),
  /** The check request that an approval card decides, and the action that approves it. */
  validationDecision: z.object({ request: z.string(), action: z.string() }).optional(),
  /** It continues what the captain reads, and comes forward when it first reaches the stage. */
  holdsPlace: yes,
  minimized: yes,
  width: z.enum(CARD_WIDTHS).optional(),
  /** Drawn on a card whose task only looks something up. */
  quick: yes,
  pictures: z.array(cardPictureSchema).optional(),
  attachment: liveAttachmentSchema.optional(),
  /** Only on the app's own cards. */
  secretForm: secretFormSchema.optional(),
  risk: riskDeclarationSchema.optional(),
  /** The named reads and the query views that the body uses. */
  reads: z.array(z.string()).optional(),
  sql: z.array(z.string()).optional(),
  /** On a merge card; an empty list declares that there is nothing to do. */
  requiredActions: z.array(requiredActionSchema).optional(),
  afterMerge: z.array(afterMergeStepSchema).optional(),
  reviewTaskId: text,
  relatedTaskIds: z.array(z.string()).optional(),
  /** The revision of the saved change story that a merge card shows. */
  presentationRevision: z.int().optional(),
  /** The version of the task's change that a merge card shows, and that its merge is for. */
  headSha: text,
  /** The author's words for what changed since the captain saw the merge card. */
  sinceSeen: text,
  /** The captain's Done on an answer card. */
  answerDone: z.object({ at: z.number() }).optional(),
  ended: cardEndedSchema.optional(),
  /** The words of the corner's control and of a note's one button, where they are not the usual ones. */
  corner: saidPartSchema.optional(),
  noteDone: saidPartSchema.optional(),
});
export type Card = z.infer<typeof cardSchema>;

/** The open cards that the windows are sent, in stack order. */
export const cardsSnapshotSchema = z.array(cardSchema);
