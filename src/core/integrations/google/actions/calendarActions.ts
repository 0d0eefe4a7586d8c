/*
 * Defines the calendar actions: listing calendars and events, finding free times, and creating or
 * updating an event. Each action checks its input with a strict schema, renames the fields to
 * those of the Google tool and asks the desk. Answers are only checked to be objects and are
 * handed on as they came. The order of start and end is checked before an event is written, by
 * `ordered`.
 */
import { z } from 'zod';
import { googleAction } from '../googleAction.ts';
import { GOOGLE_TOOLS } from '../googleTools.ts';

/** A whole day, or a time with its distance from UTC. */
const moment = z.union([
  z.strictObject({ date: z.iso.date() }),
  z.strictObject({ dateTime: z.iso.datetime({ offset: true }) }),
]);
type Moment = z.infer<typeof moment>;

/**
 * Needs a `Z` or an offset: `2025-03-01T09:00:00+01:00` passes, the same time without `+01:00`
 * doesn't.
 */
const time = z.iso.datetime({ offset: true });
/**
 * Left out, it means the calendar `primary`, so `run` is handed a calendar either way.
 */
const calendar = z.string().min(1).default('primary').describe('As list_calendars tells it.');
/**
 * The optional fields that creating and updating have in common, spread into both schemas.
 */
const written = {
  description: z.string().optional(),
  location: z.string().optional(),
  attendees: z.array(z.string().min(1)).optional().describe('The addresses of those who are invited.'),
};

/**
 * A loose object keeps fields it doesn't name, so whatever Google adds to an answer reaches the
 * caller.
 */
const listed = z.looseObject({});
const ORDERED = 'An event ends later than it starts, and both are days or both are times.';

export const CALENDAR_ACTIONS = [
  googleAction({
    name: 'list_calendars',
    description: 'Lists the calendars.',
    input: z.strictObject({}),
    tools: [GOOGLE_TOOLS.listCalendars],
    run: (_, desk) => desk.ask(GOOGLE_TOOLS.listCalendars, {}, listed),
  }),
  googleAction({
    name: 'list_events',
    description: 'Lists the events of a calendar between two times.',
    input: z.strictObject({ calendar, from: time, to: time, max: z.int().min(1).max(100).default(50) }),
    tools: [GOOGLE_TOOLS.listEvents],
    // The parameters are renamed while they are taken apart, so the names in the shorthand object
    // below are already the tool's own.
    run: ({ calendar: calendarId, from: startTime, to: endTime, max: pageSize }, desk) =>
      desk.ask(GOOGLE_TOOLS.listEvents, { calendarId, startTime, endTime, pageSize }, listed),
  }),
  googleAction({
    name: 'find_times',
    description: 'Finds times between two others at which the captain and all who are named are free.',
    input: z.strictObject({
      from: time,
      to: time,
      minutes: z.int().min(1).max(1440),
      attendees: z.array(z.string().min(1)).default([]),
    }),
    tools: [GOOGLE_TOOLS.suggestTime],
    // `minutes` ends at 1440, which is one day. With nobody named, `attendees` is an empty list
    // and not undefined.
    run: ({ from: startTime, to: endTime, minutes: durationMinutes, attendees: attendeeEmails }, desk) =>
      desk.ask(GOOGLE_TOOLS.suggestTime, { startTime, endTime, durationMinutes, attendeeEmails }, listed),
  }),
  googleAction({
    name: 'create_event',
    description: 'Puts an event into a calendar, and invites whoever is named.',
    input: z
      .strictObject({ calendar, summary: z.string().min(1), start: moment, end: moment, ...written })
      .refine(ordered, ORDERED),
    tools: [GOOGLE_TOOLS.createEvent],
    // Only the calendar is renamed; the rest of the checked event goes on under its own names, so
    // a field added to the schema is sent as well.
    run: ({ calendar: calendarId, ...event }, desk) =>
      desk.ask(GOOGLE_TOOLS.createEvent, { calendarId, ...event }, listed),
  }),
  googleAction({
    name: 'update_event',
    description: 'Changes what is given of an event.',
    input: z
      .strictObject({
        ...{ calendar, id: z.string().min(1), summary: z.string().min(1).optional() },
        ...{ start: moment.optional(), end: moment.optional(), ...written },
      })
      .refine(ordered, ORDERED),
    tools: [GOOGLE_TOOLS.updateEvent],
    // Sends on the fields that the input held; one that was left out is not filled in.
    run: ({ calendar: calendarId, id: eventId, ...event }, desk) =>
      desk.ask(GOOGLE_TOOLS.updateEvent, { calendarId, eventId, ...event }, listed),
  }),
];

/**
 * A function declaration is hoisted, so the list above can name it although it stands below; a
 * `const` would not be ready yet.
 */
function ordered({
  start,
  end,
}: {
  readonly start?: Moment | undefined;
  readonly end?: Moment | undefined;
}): boolean {
  // An update may move just one end. There is nothing here to compare it with, so it passes.
  if (start === undefined || end === undefined) return true;
  // Dates written as year, month and day sort as text, so `2025-03-02` is later than `2025-03-01`.
  // The same day at both ends is refused, and so is a day paired with a time.
  if ('date' in start) return 'date' in end && end.date > start.date;
  // Parsed, because offsets can differ: `10:00+02:00` is 08:00 in UTC, before `09:00Z`, though as
  // text it sorts after it.
  return 'dateTime' in end && Date.parse(end.dateTime) > Date.parse(start.dateTime);
}
