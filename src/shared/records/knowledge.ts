import { z } from 'zod';

/** The captain's own collection; each project has one under its id. */
export const PRIVATE_SCOPE = 'captain';

export const knowledgeKindSchema = z.enum(['concept', 'finding']);
export type KnowledgeKind = z.infer<typeof knowledgeKindSchema>;

export const knowledgeStandingSchema = z.enum(['unchecked', 'checked', 'contradicted']);
export type KnowledgeStanding = z.infer<typeof knowledgeStandingSchema>;

const id = z.string().min(1);
const text = z.string().trim().min(1);

export const conceptBodySchema = z.object({
  title: text,
  aliases: z.array(text).default([]),
  explanation: z.string().trim().default(''),
  links: z.array(z.object({ to: id, reason: text })).default([]),
});
export type ConceptBody = z.infer<typeof conceptBodySchema>;

/** What somebody found when they looked whether a finding holds. */
export const assessmentSchema = z.object({
  verdict: z.enum(['checked', 'contradicted']),
  method: text,
  evidence: text,
  by: z.string(),
  at: z.number(),
});

export const findingBodySchema = z.object({
  statement: text,
  /** On what it rests, such as "observation". */
  basis: text,
  about: z.array(id).default([]),
  relationship: z.object({ from: id, predicate: text, to: id }).optional(),
  /** When it holds. */
  conditions: z.string().trim().optional(),
  assessments: z.array(assessmentSchema).default([]),
});
export type FindingBody = z.infer<typeof findingBodySchema>;

export const knowledgeSourceSchema = z.object({
  id,
  kind: z.enum(['quote', 'file', 'article', 'report']),
  origin: z.object({
    /** Of a file: the project, the lines, the commit, and whether the working copy differed from it. */
    project: z.string().optional(),
    path: z.string().optional(),
    from: z.int().optional(),
    to: z.int().optional(),
    commit: z.string().optional(),
    changed: z.boolean().optional(),
    /** Of an article. */
    address: z.string().optional(),
    citation: z.string().optional(),
  }),
  text: z.string(),
  digest: z.string(),
  actor: z.string(),
  capturedAt: z.number(),
});
export type KnowledgeSource = z.infer<typeof knowledgeSourceSchema>;

export function standingOf({ assessments }: Pick<FindingBody, 'assessments'>): KnowledgeStanding {
  return assessments.at(-1)?.verdict ?? 'unchecked';
}
