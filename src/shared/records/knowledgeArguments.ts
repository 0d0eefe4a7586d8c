import { z } from 'zod';

const id = z.string().min(1);
const scope = z.string().min(1);
const page = z.int().min(0).optional();
const query = z.string().max(200).optional();

/** The most entries that one card's body can name. */
export const KNOWLEDGE_REFS_MAX = 200;

/** What each read of knowledge is asked with, by its name. */
export const knowledgeArguments = {
  collections: z.strictObject({}),
  graph: z.strictObject({ scope }),
  concepts: z.strictObject({ scope, page, query }),
  findings: z.strictObject({ scope, page, query }),
  /** Without a scope, all directions of every collection on one page. */
  directions: z.strictObject({ scope: scope.optional(), page, query }),
  direction: z.strictObject({ id }),
  /** Without a revision, the present one. */
  entry: z.strictObject({ id, revision: z.int().min(1).optional() }),
  refs: z.strictObject({ ids: z.array(id).max(KNOWLEDGE_REFS_MAX) }),
  /** What the work of a task went by. */
  uses: z.strictObject({ task: id }),
} as const;

export type KnowledgeArguments<Read extends keyof typeof knowledgeArguments> = z.infer<
  (typeof knowledgeArguments)[Read]
>;
