import {
  knowledgePanelAskClaim,
  knowledgePanelAskConcept,
  knowledgePanelAskContext,
  knowledgePanelAskDirection,
  knowledgePanelAskFinding,
  type ReadResult,
} from '@ambrovex/contracts';
import type { Connection } from './browserPlace.ts';

type EntryRead = Extract<ReadResult<'knowledge.entry'>, { readonly state: 'ready' }>;
export type Entry = NonNullable<EntryRead['entry']>;
type DirectionRead = Extract<ReadResult<'knowledge.direction'>, { readonly state: 'ready' }>;
export type Direction = NonNullable<DirectionRead['direction']>;

/** What the captain's message begins with when they ask about an entry: enough for the steerwright to find that very one. */
export function entryAskWords({ kind, id, title, revision, connections }: Entry): string {
  const facts = { id, revision: String(revision) };
  if (kind === 'concept') return knowledgePanelAskConcept({ title, ...facts });
  const claim = connections.find((each) => each.kind === 'claim' && each.finding === id);
  return claim?.kind === 'claim'
    ? knowledgePanelAskClaim({
        claim: [claim.from.title, claim.predicate, claim.to.title].join(' '),
        ...facts,
      })
    : knowledgePanelAskFinding({ title, ...facts });
}

export function contextAskWords({ from, to }: Connection): string {
  return knowledgePanelAskContext({ from: from.title, to: to.title });
}

export function directionAskWords({ id, text }: Pick<Direction, 'id' | 'text'>): string {
  return knowledgePanelAskDirection({ id: id.startsWith('d:') ? id : `d:${id}`, text });
}
