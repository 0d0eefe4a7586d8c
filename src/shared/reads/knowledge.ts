/*
 * Declares the reads of the knowledge store, taking their argument schemas from one shared record.
 * They all go stale on the same push, and those whose answer depends on which projects exist also
 * on some events. Apart from the list of collections, each hands its checked arguments over whole,
 * as a single request parameter.
 */
import type { ZwEvent } from '../records/event.ts';
import { knowledgeArguments } from '../records/knowledgeArguments.ts';
import { type NamedRead, namedRead } from './namedRead.ts';

const { collections, graph, concepts, findings, directions, direction, entry, refs, uses } =
  knowledgeArguments;
const invalidate = { pushes: ['amx:knowledge:changed'] } as const;
/** A project that is added, named or removed is a collection too. */
const ofProjects = {
  ...invalidate,
  // These events come on top of the push, which the spread above keeps. A read that uses the plain
  // invalidate instead would miss a project that was set up or renamed without a knowledge push.
  events: ({ type }: ZwEvent) =>
    type === 'repo_setup' || type === 'repo_configured' || type === 'personalized',
};

export const knowledgeReads = {
  'knowledge.collections': namedRead({
    channel: 'amx:knowledge:collections',
    args: collections,
    // The arguments are still checked against their schema, but nothing of them goes into the
    // request.
    toRequest: () => [],
    invalidate: ofProjects,
  }),
  'knowledge.graph': namedRead({
    channel: 'amx:knowledge:graph',
    args: graph,
    toRequest: (args) => [args],
    invalidate,
  }),
  'knowledge.concepts': namedRead({
    channel: 'amx:knowledge:concepts',
    args: concepts,
    toRequest: (args) => [args],
    invalidate,
  }),
  'knowledge.findings': namedRead({
    channel: 'amx:knowledge:findings',
    args: findings,
    toRequest: (args) => [args],
    invalidate,
  }),
  'knowledge.directions': namedRead({
    channel: 'amx:knowledge:directions',
    args: directions,
    toRequest: (args) => [args],
    invalidate: ofProjects,
  }),
  'knowledge.direction': namedRead({
    channel: 'amx:knowledge:direction',
    args: direction,
    toRequest: (args) => [args],
    invalidate: ofProjects,
  }),
  'knowledge.entry': namedRead({
    channel: 'amx:knowledge:entry',
    args: entry,
    toRequest: (args) => [args],
    invalidate,
  }),
  'knowledge.refs': namedRead({
    channel: 'amx:knowledge:refs',
    args: refs,
    toRequest: (args) => [args],
    invalidate,
  }),
  'knowledge.uses': namedRead({
    channel: 'amx:knowledge:uses',
    args: uses,
    toRequest: (args) => [args],
    invalidate,
  }),
} as const satisfies Readonly<Record<string, NamedRead>>;
