import type { KnowledgeService } from '../../knowledge/knowledgeService.ts';
import type { FactRow } from './facts.ts';

/** The standing directions as a turn tells them. What can't be read is told as that. */
export function directionFacts(
  knowledge: { readonly window: Pick<KnowledgeService['window'], 'directions'> } | undefined,
): ReadonlyMap<string, FactRow> {
  const read = knowledge?.window.directions();
  if (read === undefined) return new Map();
  if (read.state === 'unavailable') return new Map([['unavailable', { unavailable: read.reason }]]);
  return new Map(
    read.rows.map(({ id, scope, revision, text, heard }) => {
      return [`d:${id}`, { id: `d:${id}`, revision, scope, text, heard_from_user: heard !== undefined }];
    }),
  );
}
