/*
 * Declares the reads for activity, usage and allowance: each pairs a channel with checked
 * arguments, the way these become a request, and what makes an answer stale. Two also reshape the
 * answer into what a reader is shown. The event tests at the end decide when the feed and the
 * usage reads are out of date.
 */
import { z } from 'zod';
import { wordedLine } from '../i18n/said.ts';
import type { ZwEvent } from '../records/event.ts';
import { FEED_TONES } from '../records/feedLine.ts';
import { quotaSnapshotViewSchema } from '../records/quota.ts';
import { usageQuerySchema, usageTasksQuerySchema } from '../records/usageSummary.ts';
import { feedLineFrom } from '../words/feed.ts';
import { panelQuotaProvider, panelQuotaProviderSchema } from '../words/panelViews.ts';
import { type NamedRead, namedRead } from './namedRead.ts';

/** An Activity line in the reader's language. */
export const panelFeedLineSchema = z.object({
  at: z.number(),
  kind: z.enum(FEED_TONES),
  text: z.string(),
  taskKey: z.string().optional(),
});
export type PanelFeedLine = z.infer<typeof panelFeedLineSchema>;

/**
 * Shared by the three usage reads. The function is declared further down, which works because
 * function declarations are hoisted; a const there would throw at load.
 */
const usage = { invalidate: { events: wasCharged } } as const;

export const activityReads = {
  'feed.recent': namedRead({
    channel: 'amx:feed:recent',
    args: z.strictObject({}),
    toRequest: () => [],
    invalidate: { events: changesFeed },
    shown: {
      schema: z.array(panelFeedLineSchema),
      // A line without a task gets no taskKey at all, since spreading false adds nothing.
      of: (lines) =>
        lines.map((line) => ({
          at: line.at,
          kind: line.kind,
          text: wordedLine(line),
          ...(line.taskKey !== undefined && { taskKey: line.taskKey }),
        })),
    },
  }),
  'usage.summary': namedRead({
    channel: 'amx:usage:summary',
    args: usageQuerySchema,
    toRequest: (query) => [query],
    ...usage,
  }),
  'usage.tasks': namedRead({
    channel: 'amx:usage:tasks',
    args: usageTasksQuerySchema,
    toRequest: (query) => [query],
    ...usage,
  }),
  'usage.taskCosts': namedRead({
    channel: 'amx:usage:task-costs',
    args: usageQuerySchema,
    toRequest: (query) => [query],
    ...usage,
  }),
  'quota.snapshot': namedRead({
    channel: 'amx:quota:snapshot',
    args: z.strictObject({}),
    toRequest: () => [],
    invalidate: { pushes: ['amx:quota'] },
    shown: {
      schema: quotaSnapshotViewSchema.extend({ providers: z.array(panelQuotaProviderSchema) }).nullable(),
      // A null snapshot passes through as null, which the schema allows.
      of: (snapshot) => snapshot && { ...snapshot, providers: snapshot.providers.map(panelQuotaProvider) },
    },
  }),
} as const satisfies Readonly<Record<string, NamedRead>>;

/** A line was written or rewritten, or a run of steps took its line back. */
export function changesFeed(event: ZwEvent): boolean {
  // The second half catches steps that yield no line themselves but belong to a run.
  return feedLineFrom(event) !== undefined || ('run' in event && event.run !== undefined);
}

/** The record has a charge that it didn't have: a turn's, or that of work which the app accounts for apart. */
export function wasCharged(event: ZwEvent): boolean {
  // The home's sql read relies on this test too, so widening it makes those queries run again more
  // often.
  return (event.type === 'tool_end' || event.type === 'turn_end') && event.usage !== undefined;
}
