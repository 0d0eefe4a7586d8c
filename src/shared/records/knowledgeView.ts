import { z } from 'zod';
import {
  assessmentSchema,
  knowledgeKindSchema,
  knowledgeSourceSchema,
  knowledgeStandingSchema,
} from './knowledge.ts';
import { knowledgeUnavailableSchema } from './knowledgeUses.ts';

/** The rows of one page of a list. */
export const KNOWLEDGE_LIST_PAGE = 20;

/** Whether a cited file still reads as it did; a quote, an article and a report are not looked up again. */
export const sourceCheckSchema = z.enum(['same', 'changed', 'missing', 'not-checked']);
export type SourceCheck = z.infer<typeof sourceCheckSchema>;

const count = z.int().min(0);
const place = { total: count, page: count };

const named = z.object({ id: z.string(), title: z.string() });

const ends = { id: z.string(), from: named, to: named };
const standing = { standing: knowledgeStandingSchema };

/** What ties two concepts: a link that one of them names, or a finding that claims something of both. */
export const knowledgeConnectionSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('context'), ...ends, reason: z.string() }),
  z.object({
    kind: z.literal('claim'),
    /** "claim:" and the finding's id. */
    ...ends,
    predicate: z.string(),
    finding: z.string(),
    revision: z.int(),
    ...standing,
  }),
]);
export type KnowledgeConnection = z.infer<typeof knowledgeConnectionSchema>;

export const knowledgeCollectionsSchema = z.discriminatedUnion('state', [
  z.object({
    state: z.literal('ready'),
    /** The captain's own first, then the projects by name. */
    collections: z.array(
      z.object({
        scope: z.string(),
        /** Empty for the captain's own. */
        name: z.string(),
        private: z.boolean(),
        concepts: count,
        findings: count,
        directions: count,
      }),
    ),
  }),
  knowledgeUnavailableSchema,
]);
export type KnowledgeCollections = z.infer<typeof knowledgeCollectionsSchema>;

export const knowledgeGraphSchema = z.discriminatedUnion('state', [
  z.object({
    state: z.literal('ready'),
    concepts: z.array(named),
    connections: z.array(knowledgeConnectionSchema),
  }),
  knowledgeUnavailableSchema,
]);
export type KnowledgeGraph = z.infer<typeof knowledgeGraphSchema>;

export const knowledgeConceptsSchema = z.discriminatedUnion('state', [
  z.object({
    state: z.literal('ready'),
    rows: z.array(
      z.object({
        ...named.shape,
        explanation: z.string(),
        /** How many findings concern it. */
        findings: count,
      }),
    ),
    ...place,
  }),
  knowledgeUnavailableSchema,
]);
export type KnowledgeConcepts = z.infer<typeof knowledgeConceptsSchema>;

export const knowledgeFindingsSchema = z.discriminatedUnion('state', [
  z.object({
    state: z.literal('ready'),
    rows: z.array(z.object({ id: z.string(), statement: z.string(), basis: z.string(), ...standing })),
    ...place,
  }),
  knowledgeUnavailableSchema,
]);
export type KnowledgeFindings = z.infer<typeof knowledgeFindingsSchema>;

/** A rule of work that holds for one project, or for all work. */
export const knowledgeDirectionRowSchema = z.object({
  /** Agents read it with "d:" before it. */
  id: z.string(),
  scope: z.string(),
  /** Empty for all work. */
  scopeName: z.string(),
  revision: z.int(),
  text: z.string(),
  /** Where the captain said it; absent for the steerwright's own judgement. */
  heard: z.string().optional(),
});
export type KnowledgeDirectionRow = z.infer<typeof knowledgeDirectionRowSchema>;

export const knowledgeDirectionsSchema = z.discriminatedUnion('state', [
  z.object({ state: z.literal('ready'), rows: z.array(knowledgeDirectionRowSchema), ...place }),
  knowledgeUnavailableSchema,
]);
export type KnowledgeDirections = z.infer<typeof knowledgeDirectionsSchema>;

const words = z.string().trim().min(1).max(4_000);
const reason = z.string().trim().max(1_000).optional();
const known = { id: z.string().min(1), revision: z.int() };

/** Whoever changes a direction names the revision that they read. */
export const knowledgeDirectionChangeSchema = z.discriminatedUnion('op', [
  z.strictObject({
    op: z.literal('add'),
    /** For one that was offered under an id. */
    id: z.string().min(1).optional(),
    scope: z.string().min(1),
    text: words,
    reason,
  }),
  z.strictObject({ op: z.literal('revise'), ...known, text: words, reason }),
  z.strictObject({ op: z.literal('retire'), ...known, reason }),
]);
export type KnowledgeDirectionChange = z.infer<typeof knowledgeDirectionChangeSchema>;

export const knowledgeDirectionChangedSchema = z.object({
  ...knowledgeDirectionRowSchema.shape,
  retired: z.boolean(),
  origin: z.enum(['captain', 'steerwright']),
  updatedAt: z.number(),
});
export type KnowledgeDirectionChanged = z.infer<typeof knowledgeDirectionChangedSchema>;

export const knowledgeDirectionSchema = z.discriminatedUnion('state', [
  z.object({
    state: z.literal('ready'),
    /** Null where there is none of that id. */
    direction: z
      .object({
        ...knowledgeDirectionChangedSchema.shape,
        /** The newest first. */
        revisions: z.array(
          z.object({
            revision: z.int(),
            text: z.string(),
            heard: z.string().optional(),
            reason: z.string().optional(),
            at: z.number(),
          }),
        ),
      })
      .nullable(),
  }),
  knowledgeUnavailableSchema,
]);
export type KnowledgeDirectionRead = z.infer<typeof knowledgeDirectionSchema>;

const entryFields = {
  id: z.string(),
  scope: z.string(),
  scopeName: z.string(),
  /** A concept's title, or a finding's statement. */
  title: z.string(),
  revision: z.int(),
  /** Its present one, where an earlier revision was asked for. */
  latest: z.int(),
  retired: z.boolean(),
  createdAt: z.number(),
  updatedAt: z.number(),
  connections: z.array(knowledgeConnectionSchema),
  sources: z.array(
    z.object({
      ...knowledgeSourceSchema.pick({ id: true, kind: true, origin: true, text: true, capturedAt: true })
        .shape,
      check: sourceCheckSchema,
    }),
  ),
};

export const knowledgeEntrySchema = z.discriminatedUnion('state', [
  z.object({
    state: z.literal('ready'),
    /** Null where no collection that can be read holds it. */
    entry: z
      .discriminatedUnion('kind', [
        z.object({
          kind: z.literal('concept'),
          ...entryFields,
          aliases: z.array(z.string()),
          explanation: z.string(),
          /** What was found out about it. */
          findings: z.array(z.object({ ...named.shape, ...standing })),
        }),
        z.object({
          kind: z.literal('finding'),
          ...entryFields,
          basis: z.string(),
          conditions: z.string().optional(),
          about: z.array(named),
          ...standing,
          assessments: z.array(assessmentSchema),
        }),
      ])
      .nullable(),
  }),
  knowledgeUnavailableSchema,
]);
export type KnowledgeEntryRead = z.infer<typeof knowledgeEntrySchema>;

/** An entry as a card's body names it. */
export const knowledgeRefSchema = z.object({
  ...named.shape,
  kind: knowledgeKindSchema,
  scope: z.string(),
  revision: z.int(),
  retired: z.boolean(),
  /** Of a finding. */
  standing: knowledgeStandingSchema.optional(),
});
export type KnowledgeRef = z.infer<typeof knowledgeRefSchema>;

export const knowledgeRefsSchema = z.discriminatedUnion('state', [
  z.object({ state: z.literal('ready'), refs: z.array(knowledgeRefSchema) }),
  knowledgeUnavailableSchema,
]);
export type KnowledgeRefs = z.infer<typeof knowledgeRefsSchema>;
