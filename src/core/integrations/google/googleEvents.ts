import { createHash } from 'node:crypto';
import { z } from 'zod';
import { excerpt } from '../../../shared/common/cutText.ts';
import { jsonIn } from '../../../shared/common/jsonIn.ts';
import { oneLine } from '../../../shared/common/oneLine.ts';
import type { IntegrationEventSpec, IntegrationLook } from '../integrationBinding.ts';
import { findMail } from './actions/gmailActions.ts';
import type { GoogleDesk } from './googleAction.ts';
import { GOOGLE_TOOLS } from './googleTools.ts';

export const GMAIL_MESSAGE_EVENT: IntegrationEventSpec = {
  name: 'message_arrived',
  label: 'A message arrives',
  description: 'Each message that comes into the inbox, with its sender and subject.',
  every: 3,
};
export const CALENDAR_CHANGED_EVENT: IntegrationEventSpec = {
  name: 'event_changed',
  label: 'A calendar event changes',
  description:
    'Each event that is made, moved, edited or cancelled. An event that changes again is told again.',
  every: 5,
  filters: [{ name: 'calendar', label: 'Calendar', defaultValue: 'primary' }],
};

/** Google lists what is new a little late, so each look goes back further than the last one ended. */
const OVERLAP_MS = 10 * 60_000;
/** A new message brings its whole conversation, and some tell the day alone: what was told is remembered for longer. */
const REMEMBERED_MS = 2 * 24 * 60 * 60_000;
/** For so long looks that find nothing new begin at the same place. */
const SAME_CURSOR_MS = 60 * 60_000;
/** Strangers word what an agent is told, and many of them at once. */
const TOLD_CHARACTERS = 300;
const PAGE_SIZE = 50;
/** Nothing from outside keeps a look going for ever. */
const MOST_PAGES = 100;

/** Where a look ended, and what was told by then, each with when. */
const cursorSchema = z.object({ at: z.number(), told: z.array(z.tuple([z.string(), z.number()])) });

interface Found {
  readonly id: string;
  readonly summary: string;
  readonly at: number;
}

/** Tells what came since the cursor; without one, only where the next look begins. */
export async function lookAt(
  event: string,
  cursor: string | undefined,
  filter: Readonly<Record<string, string>>,
  desk: Pick<GoogleDesk, 'ask'>,
  now: number,
): Promise<IntegrationLook> {
  const before = cursorSchema.safeParse(jsonIn(cursor ?? '')).data;
  const since = before ? before.at - OVERLAP_MS : now - REMEMBERED_MS;
  const found =
    event === GMAIL_MESSAGE_EVENT.name
      ? await newMail(desk, since)
      : await changedEvents(desk, since, filter.calendar || 'primary');
  const told = new Map((before?.told ?? []).filter(([, at]) => at > now - REMEMBERED_MS));
  const items = found.filter(({ id, at }) => !told.has(id) && at > since - REMEMBERED_MS);
  // Whoever keeps the cursor writes only where it differs.
  if (before && cursor && items.length === 0 && now - before.at < SAME_CURSOR_MS) return { cursor, items };
  // Also what was told and is still listed, or it would be new again once it is forgotten.
  for (const { id } of found) if (told.has(id)) told.set(id, now);
  for (const { id } of items) told.set(id, now);
  return {
    cursor: JSON.stringify({ at: now, told: [...told] }),
    items: before === undefined ? [] : items,
  };
}

async function newMail(desk: Pick<GoogleDesk, 'ask'>, since: number): Promise<readonly Found[]> {
  const query = `in:inbox after:${Math.floor(since / 1000)}`;
  const found = await everyPage(async (pageToken) => {
    const { messages, next } = await findMail(desk, { query, pageSize: PAGE_SIZE, ...pageToken });
    return { items: messages, next };
  });
  // A conversation also brings what the captain wrote in it.
  const arrived = found.filter(({ labelIds }) => labelIds.length === 0 || labelIds.includes('INBOX'));
  return arrived.reverse().map(({ id, sender, subject, date }) => ({
    id,
    summary: oneLine(
      `Message [${id}] from ${brief(sender) || 'somebody'}: ${brief(subject) || '(no subject)'}`,
    ),
    at: Date.parse(date) || since,
  }));
}

const momentSchema = z.object({ dateTime: z.string().optional(), date: z.string().optional() }).optional();
const eventSchema = z.looseObject({
  id: z.string(),
  summary: z.string().optional(),
  updated: z.string().optional(),
  start: momentSchema,
  end: momentSchema,
});
type CalendarEvent = z.infer<typeof eventSchema>;

async function changedEvents(
  desk: Pick<GoogleDesk, 'ask'>,
  since: number,
  calendar: string,
): Promise<readonly Found[]> {
  const updatedMin = new Date(since).toISOString();
  const changed = await everyPage(async (pageToken) => {
    const { events, nextPageToken } = await desk.ask(
      GOOGLE_TOOLS.listEvents,
      { calendarId: calendar, updatedMin, pageSize: PAGE_SIZE, ...pageToken },
      z.object({ events: z.array(eventSchema).default([]), nextPageToken: z.string().optional() }),
    );
    return { items: events, next: nextPageToken };
  });
  return changed
    .filter(({ updated }) => updated === undefined || Date.parse(updated) >= since)
    .map((event) => item(calendar, event, since));
}

/** One change of an event, which has another id than the next change of it. */
export function item(calendar: string, event: CalendarEvent, since: number): Found {
  const { id, summary = '(untitled event)', updated, start, end } = event;
  const revision = JSON.stringify([calendar, id, updated ?? JSON.stringify(event)]);
  const words = `Changed: ${brief(summary)} [${id}] in ${calendar}: ${timeOf(start)} to ${timeOf(end)}`;
  return {
    id: createHash('sha256').update(revision).digest('hex'),
    summary: oneLine(words),
    at: updated === undefined ? since : Date.parse(updated),
  };
}

function brief(words: string): string {
  return excerpt(words, TOLD_CHARACTERS);
}

function timeOf(moment: z.infer<typeof momentSchema>): string {
  return moment?.dateTime ?? moment?.date ?? 'unknown time';
}

async function everyPage<Item>(
  read: (page: {
    readonly pageToken?: string;
  }) => Promise<{ readonly items: readonly Item[]; readonly next?: string | undefined }>,
): Promise<Item[]> {
  const all: Item[] = [];
  let pageToken: string | undefined;
  for (let page = 0; page < MOST_PAGES; page += 1) {
    const { items, next } = await read(pageToken === undefined ? {} : { pageToken });
    all.push(...items);
    if (!next) break;
    pageToken = next;
  }
  return all;
}
