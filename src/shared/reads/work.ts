import { z } from 'zod';
import { TASK_SEARCH_MAX_CHARS } from '../channels/tasks.ts';
import type { ZwEvent } from '../records/event.ts';
import { type NamedRead, namedRead } from './namedRead.ts';

const nothing = z.strictObject({});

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
  'projects.list': namedRead({
    channel: 'amx:projects:list',
    args: nothing,
    toRequest: () => [],
    invalidate: { events: ({ type }) => CHANGES_PROJECTS.includes(type) },
  }),
} as const satisfies Readonly<Record<string, NamedRead>>;
