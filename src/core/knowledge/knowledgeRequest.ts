import { z } from 'zod';
import { KnowledgeRefusal } from './knowledgeActor.ts';

const text = z.string().trim().min(1);
const optional = text.optional();
/** Agents read an entry's id with its revision, and name it so. */
const entryId = text.transform((id) => id.replace(/@\d+$/, ''));

const sourceSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('quote'), text, citation: optional }),
  /** Lines of a file in the working copy, counted from 1. */
  z.strictObject({
    kind: z.literal('file'),
    path: text,
    from: z.int().min(1).optional(),
    to: z.int().min(1).optional(),
  }),
  z.strictObject({ kind: z.literal('article'), address: z.url({ protocol: /^https?$/ }), text: optional }),
  z.strictObject({ kind: z.literal('report'), text, citation: optional }),
]);
export type SourceRequest = z.infer<typeof sourceSchema>;

const entryFields = {
  title: optional,
  /** A concept's explanation, or a finding's statement. */
  text: optional,
  aliases: z.array(text).optional(),
  links: z.array(z.object({ to: entryId, reason: text })).optional(),
  basis: optional,
  about: z.array(entryId).optional(),
  relationship: z.object({ from: entryId, predicate: text, to: entryId }).optional(),
  conditions: optional,
  sources: z.array(sourceSchema).max(20).optional(),
};
const common = { requestId: text, scope: optional };

/**
 * What can be done to knowledge. Each call has an id of its own, by which one that is sent again is known. Some models fill
 * in every field of a tool: those of other actions say nothing.
 */
const requestSchema = z.discriminatedUnion('action', [
  z.object({
    ...common,
    action: z.literal('publish'),
    kind: z.enum(['concept', 'finding']),
    ...entryFields,
  }),
  z.object({
    ...common,
    action: z.literal('revise'),
    id: entryId,
    revision: z.int(),
    reason: optional,
    ...entryFields,
  }),
  z.object({
    ...common,
    action: z.literal('assess'),
    id: entryId,
    verdict: z.enum(['checked', 'contradicted']),
    method: text,
    evidence: text,
  }),
  z.object({ ...common, action: z.literal('retire'), id: entryId, reason: text }),
  /** The list that the captain approved on a card of that task. */
  z.object({ ...common, action: z.literal('retire_many'), ids: z.array(entryId).min(1), task: text }),
  /** The entries that the writer's work goes by, each as it was read: its id, or that with "@" and its revision. */
  z.object({ ...common, action: z.literal('use'), ids: z.array(text).min(1).max(50) }),
]);
export type KnowledgeRequest = z.infer<typeof requestSchema>;
export type KnowledgeRequestOf<Action extends KnowledgeRequest['action']> = Extract<
  KnowledgeRequest,
  { readonly action: Action }
>;
export type EntryRequest = Partial<Pick<KnowledgeRequestOf<'publish'>, keyof typeof entryFields>>;

export function readRequest(given: unknown): KnowledgeRequest {
  const read = requestSchema.safeParse(given);
  if (read.success) return read.data;
  const [{ path = [], message = '' } = {}] = read.error.issues;
  const field = path.join('.').replace('requestId', 'request_id');
  throw new KnowledgeRefusal(`Nothing was kept. ${field || 'The call'}: ${message}`);
}
