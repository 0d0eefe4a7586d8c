import { isDeepStrictEqual } from 'node:util';
import {
  type ConceptBody,
  conceptBodySchema,
  type FindingBody,
  findingBodySchema,
} from '../../shared/records/knowledge.ts';
import { KnowledgeRefusal } from './knowledgeActor.ts';
import type { EntryRequest } from './knowledgeRequest.ts';
import type { KnowledgeEntry } from './knowledgeStore.ts';
import { requireOrdinary } from './requireOrdinary.ts';

const BODY_MAX_BYTES = 16 * 1024;
/** What somebody checks of a finding. */
const CLAIM = ['statement', 'relationship', 'conditions'] as const;

export type EntryContent =
  | { readonly kind: 'concept'; readonly body: ConceptBody }
  | { readonly kind: 'finding'; readonly body: FindingBody };

/** The body that a request asks for, over the one that stands. */
export function contentOf(
  kind: KnowledgeEntry['kind'],
  { title, text, aliases, links, basis, about, relationship, conditions }: EntryRequest,
  before?: ConceptBody | FindingBody,
): EntryContent {
  const given =
    kind === 'concept'
      ? { title, explanation: text, aliases, links }
      : { statement: text, basis, about, relationship, conditions };
  const asked = Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined));
  const whole = { ...before, ...asked, ...(claimsElse(asked, before) && { assessments: [] }) };
  requireBrief({ ...whole, assessments: undefined });
  requireOrdinary(...textsIn(whole));
  const read = kind === 'concept' ? conceptBodySchema.safeParse(whole) : findingBodySchema.safeParse(whole);
  if (!read.success) {
    const [{ path = [] } = {}] = read.error.issues;
    const field = path.join('.');
    throw new KnowledgeRefusal(`A ${kind} needs ${field === 'statement' ? 'text' : field}.`);
  }
  // The schema is that of the kind.
  return { kind, body: read.data } as EntryContent;
}

/** Agents read an entry whole, so nothing long is written into one. */
export function requireBrief(written: object): void {
  if (Buffer.byteLength(JSON.stringify(written)) <= BODY_MAX_BYTES) return;
  throw new KnowledgeRefusal('An entry holds at most 16 KB. Say it in fewer words, or in several entries.');
}

/** What was checked of other words says nothing of these. */
function claimsElse(asked: object, before: object = {}): boolean {
  return CLAIM.some(
    (field) => field in asked && !isDeepStrictEqual(Reflect.get(asked, field), Reflect.get(before, field)),
  );
}

function textsIn(value: unknown): readonly string[] {
  if (typeof value === 'string') return [value];
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(textsIn) : [];
}
