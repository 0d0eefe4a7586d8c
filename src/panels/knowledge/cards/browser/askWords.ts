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

/** The id says which one is meant: the rest of a long text would only stand in the way of the captain's own words. */
const NAMED_MAX_CHARS = 300;

/** What the captain's message begins with when they ask about an entry: enough for the steerwright to find that very one. */
export function entryAskWords({ kind, id, title: whole, revision, connections }: Entry): string {
  const title = named(whole);
  const facts = { id, revision: String(revision) };
  if (kind === 'concept') return knowledgePanelAskConcept({ title, ...facts });
  const claim = connections.find((each) => each.kind === 'claim' && each.finding === id);
  return claim?.kind === 'claim'
    ? knowledgePanelAskClaim({
        claim: named([claim.from.title, claim.predicate, claim.to.title].join(' ')),
        ...facts,
      })
    : knowledgePanelAskFinding({ title, ...facts });
}

export function contextAskWords({ from, to }: Connection): string {
  return knowledgePanelAskContext({ from: named(from.title), to: named(to.title) });
}

export function directionAskWords({ id, text }: Pick<Direction, 'id' | 'text'>): string {
  return knowledgePanelAskDirection({ id: id.startsWith('d:') ? id : `d:${id}`, text: named(text) });
}

function named(text: string): string {
  const marks = [...text];
  return marks.length <= NAMED_MAX_CHARS ? text : `${marks.slice(0, NAMED_MAX_CHARS).join('')}…`;
}
