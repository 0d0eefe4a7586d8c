import { z } from 'zod';

/** Who sent a crewmate a line, or stopped its turn. */
const senderSchema = z.enum(['captain', 'steerwright', 'app']);
export type CrewSender = z.infer<typeof senderSchema>;

const pictureSchema = z.object({
  mimeType: z.string(),
  /** Its bytes in base64. */
  data: z.string(),
});
export type CrewPicture = z.infer<typeof pictureSchema>;

/** What came of a call, as much as is shown under it. */
const callResultSchema = z.object({
  /** By this the whole of it is read. */
  ref: z.string(),
  lines: z.int(),
  /** Its first words. */
  preview: z.string(),
  error: z.boolean(),
  pictures: z.int(),
});
export type CrewCallResult = z.infer<typeof callResultSchema>;

/** What a call of one of the app's own tools did. */
const blockSchema = z.object({
  block: z.enum(['plan', 'progress', 'report', 'card', 'pull-request']),
  title: z.string().optional(),
  text: z.string().optional(),
  items: z
    .array(z.object({ label: z.string(), state: z.string() }))
    .readonly()
    .optional(),
  cardId: z.string().optional(),
});
export type CrewBlock = z.infer<typeof blockSchema>;

const placed = { id: z.string(), at: z.number().optional() };

/** One line of a crewmate's conversation, as its tab shows it. */
export const crewLineSchema = z.discriminatedUnion('kind', [
  z.object({ ...placed, kind: z.enum(['brief', 'said']), text: z.string() }),
  z.object({
    ...placed,
    kind: z.literal('sent'),
    from: senderSchema,
    /** The sender's own words. */
    text: z.string(),
    /** The crewmate of an open task hasn't read it yet. */
    queued: z.boolean(),
  }),
  z.object({
    ...placed,
    kind: z.literal('tool'),
    name: z.string(),
    /** What it was called for, such as a command or a file. */
    target: z.string(),
    /** What the crewmate wrote about it. */
    reading: z.string(),
    /** Null while it runs. A call that was cut off has an empty result, and failed. */
    result: callResultSchema.nullable(),
  }),
  z.object({ ...placed, kind: z.literal('block'), ...blockSchema.shape }),
  z.object({ ...placed, kind: z.literal('stopped'), by: senderSchema }),
  z.object({ ...placed, kind: z.literal('failed'), text: z.string() }),
  z.object({ ...placed, kind: z.literal('shortened') }),
]);
export type CrewLine = z.infer<typeof crewLineSchema>;
export type CrewLineOf<Kind extends CrewLine['kind']> = Extract<CrewLine, { kind: Kind }>;

export interface CrewTranscript {
  /** The oldest first. */
  readonly lines: readonly CrewLine[];
}

/** A stretch of a crewmate's conversation. */
export const crewPageSchema = z.object({
  /** The oldest first. */
  lines: z.array(crewLineSchema).readonly(),
  /** The line just before them; null where the conversation begins with them. */
  after: z.string().nullable(),
});
export type CrewPage = z.infer<typeof crewPageSchema>;

/** Which stretch is asked for. Without either, the newest. */
export const crewPageAskSchema = z.strictObject({
  /** What comes before a line. */
  before: z.string().optional(),
  /** All that follows a line, or everything for null. */
  since: z.string().nullish(),
});
export type CrewPageAsk = z.infer<typeof crewPageAskSchema>;

/** The whole of what a call did. */
export const crewCallWholeSchema = z.object({
  target: z.string(),
  text: z.string(),
  pictures: z.array(pictureSchema).readonly(),
  /** The places that an edit changed. */
  changes: z.array(z.object({ removed: z.string(), added: z.string() })).readonly(),
});
export type CrewCallWhole = z.infer<typeof crewCallWholeSchema>;

/** What a crewmate is writing now. */
export const crewLiveSchema = z.object({
  taskId: z.string(),
  text: z.string(),
  /** The asker's own mark, handed back. */
  since: z.number().nullable(),
});
export type CrewLive = z.infer<typeof crewLiveSchema>;
