/*
 * Builds and words the wakes for a captain's press on a panel that is paused or whose background
 * reads fail. panelAskWake copies the matter from the panel's view into the facts, and PANEL_WORDS
 * turns those into the request. Neither wake carries a once key, so a repeated press yields a wake
 * again while the matter lasts.
 */
import { z } from 'zod';
import {
  type PanelFailingRead,
  type PanelRead,
  type PersonalExtensionView,
  panelFailingReadSchema,
} from '../../shared/panels/snapshot.ts';
import { kindWords, OPERATIONAL } from './kindWords.ts';
import type { TypedWake } from './wake.ts';

const panel = { id: z.string(), title: z.string() };

/** What the captain asks about a panel of theirs with one press beside its title. */
export const PANEL_WORDS = {
  'panel-update': kindWords(
    { ...panel, api: z.int(), serves: z.array(z.int()).readonly() },
    ({ id, title, api, serves }) =>
      `${OPERATIONAL} The captain pressed Update panel on "${title}" (${id}). Its server.ts is written for panel API ${api}, and this app serves ${serves.join(', ')}, so its background work is paused. Have a crewmate bring it up to date.`,
  ),
  'panel-failing': kindWords(
    { ...panel, failing: z.array(panelFailingReadSchema).readonly() },
    ({ id, title, failing }) =>
      `${OPERATIONAL} The captain asks you to look into "${title}" (${id}), a panel whose background reads are failing: ${failing.map(failingReadWords).join('; ')}. Find out why, and have a crewmate mend what the panel itself gets wrong.`,
  ),
};

/** Nothing once there is no such matter any more. Whoever presses again, since nothing came of it, is heard again. */
export function panelAskWake(
  { id, title, paused, failing }: PersonalExtensionView,
  about: 'update' | 'failing',
): TypedWake | undefined {
  // Each question looks at its own field alone: a paused panel without failing reads gives
  // undefined for 'failing'.
  if (about === 'failing') return failing && { facts: { kind: 'panel-failing', id, title, failing } };
  return paused && { facts: { kind: 'panel-update', id, title, api: paused.api, serves: paused.serves } };
}

/**
 * There is no default case, so under strict null checks a new kind of read fails to compile until
 * it has words here.
 */
export function panelReadWords(read: PanelRead): string {
  switch (read.kind) {
    case 'background':
      return `its background job "${read.task}"`;
    case 'call':
      return `${read.place}'s ${read.action}`;
    case 'event':
      return `${read.place}'s ${read.event} event`;
  }
}

/**
 * A call with place "mail", action "list" and 3 tries reads "mail's list has failed since", then
 * the time in UTC, then "3 tries in a row".
 */
export function failingReadWords({ read, since, tries }: PanelFailingRead): string {
  return `${panelReadWords(read)} has failed since ${new Date(since).toISOString()}, ${tries} tries in a row`;
}
