import { z } from 'zod';
import { TASK_SEARCH_MAX_CHARS } from '../channels/tasks.ts';
import type { ZwEvent } from '../records/event.ts';
import { type NamedRead, namedRead } from './namedRead.ts';

const nothing = z.strictObject({});

/** Batches that ended are shown for a day, and nothing tells when that is over. */
const ENDED_LEAVE_MS = 15 * 60_000;

/** A change of a project by one of its actions leaves a line in Activity. */
const CHANGES_PROJECTS: readonly ZwEvent['type'][] = ['repo_setup', 'repo_configured', 'personalized'];

export const workReads = {
  'crew.counts': namedRead({
    channel: 'amx:crew:counts',
    args: nothing,
    toRequest: () => [],
    invalidate: { events: ({ type }) => type === 'crew_counts' },
  }),
  /** Every live task and what closed lately. */
  'tasks.board': namedRead({
    channel: 'amx:tasks:board',
    args: nothing,
    toRequest: () => [],
    invalidate: {},
    isPushed: true,
  }),
  /** Closed work that the board no longer holds. */
  'tasks.search': namedRead({
    channel: 'amx:tasks:search',
    args: z.strictObject({ words: z.string().max(TASK_SEARCH_MAX_CHARS) }),
    toRequest: ({ words }) => [words],
    invalidate: { events: ({ type }) => type === 'task_finished' },
  }),
  /** What goes into each project together. */
  'projects.batches': namedRead({
    channel: 'amx:repos:batches',
    args: nothing,
    toRequest: () => [],
    invalidate: { pushes: ['amx:repos:batches'], everyMs: ENDED_LEAVE_MS },
  }),
  'projects.list': namedRead({
    channel: 'amx:projects:list',
    args: nothing,
    toRequest: () => [],
    invalidate: { events: ({ type }) => CHANGES_PROJECTS.includes(type) },
  }),
} as const satisfies Readonly<Record<string, NamedRead>>;
