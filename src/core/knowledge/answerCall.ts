/*
 * Routes one tool call either to a read or to a write. `search` and `get` are answered through
 * `readingWords`, which turns refusals into plain text, and commit nothing; every other action is
 * reshaped and handed to `record`, whose errors pass through to the caller.
 */
import type { AskedKnowledge } from '../tools/knowledgeTools.ts';
import { type KnowledgeActor, KnowledgeRefusal } from './knowledgeActor.ts';
import type { KnowledgeService } from './knowledgeService.ts';
import { KnowledgeUnavailableError } from './knowledgeStore.ts';
import type { KnowledgeOutcome } from './knowledgeWrites.ts';

type Asked = Pick<KnowledgeService, 'entryWords' | 'record' | 'searchWords'>;

/** Answers an agent's call of a knowledge tool. A refusal is an answer in words. */
export async function answerCall(
  knowledge: Asked,
  actor: KnowledgeActor,
  asked: AskedKnowledge,
): Promise<KnowledgeOutcome> {
  const { action, request_id: requestId, ...fields } = asked;
  if (action === 'search' || action === 'get') {
    return { committed: false, text: readingWords(knowledge, actor, asked), ids: [] };
  }
  // `record` goes on as `publish`; other actions keep their name. The JSON round trip below drops
  // the keys whose value is undefined.
  const request = { ...fields, requestId, action: action === 'record' ? 'publish' : action };
  // What a model left empty is not there at all.
  return knowledge.record(actor, JSON.parse(JSON.stringify(request)));
}

function readingWords(
  knowledge: Asked,
  actor: KnowledgeActor,
  { action, query, id, scope, cursor }: AskedKnowledge,
): string {
  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  try {
    if (action === 'get') return knowledge.entryWords(actor, text(id));
    const from = typeof cursor === 'number' ? cursor : 0;
    return knowledge.searchWords(actor, text(query), text(scope) || undefined, from);
  } catch (error) {
    // Refusals and an unavailable store become the answer's text; any other error is thrown on.
    const refusal = error instanceof KnowledgeRefusal ? error : KnowledgeUnavailableError.of(error);
    if (refusal) return refusal.message;
    throw error;
  }
}
