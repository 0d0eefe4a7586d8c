import { z } from 'zod';
import { panelSettingNamesSchema } from '../panels/settingNames.ts';
import type { ZwEvent } from '../records/event.ts';
import { sqlRequestSchema } from '../records/sql.ts';
import { sameSqlAnswer } from '../sql.ts';
import { wasCharged } from './activity.ts';
import { type NamedRead, namedRead } from './namedRead.ts';

/** One query holds the home's query process for up to five seconds, and tasks change many times a second. */
const QUERY_PAUSE_MS = 5_000;

export const homeReads = {
  /** The query is the reader's own; the views that it may name are those of its grant. */
  sql: namedRead({
    channel: 'amx:plugins:sql',
    args: sqlRequestSchema.omit({ views: true }),
    toRequest: (query, { sql = [] }) => [{ ...query, views: [...sql] }],
    invalidate: { events: changesViews, atMostEveryMs: QUERY_PAUSE_MS },
    sameValue: sameSqlAnswer,
  }),
  'settings.current': namedRead({
    channel: 'amx:plugins:settings:current',
    args: z.strictObject({ names: panelSettingNamesSchema }),
    toRequest: ({ names }) => [names],
    invalidate: { events: ({ type }) => type === 'personalized', pushes: ['amx:shell:preferences'] },
  }),
} as const satisfies Readonly<Record<string, NamedRead>>;

/** What the published views are made of has changed: tasks and their usage. */
function changesViews(event: ZwEvent): boolean {
  return event.type === 'task_changed' || event.type === 'task_finished' || wasCharged(event);
}
