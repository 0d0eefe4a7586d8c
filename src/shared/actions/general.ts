/*
 * Maps settings asked for in words onto requests, and what they hold now back onto a readable
 * value. A strict schema describes the input, toRequest turns it into the argument list, readValue
 * shapes the current value and done words the result. Where a request takes a whole record,
 * toRequest also draws on the current value, so that what nobody asked about stays as it was.
 */
import { z } from 'zod';
import { COST_LIMIT_DEFAULT_USD } from '../records/costLimit.ts';
import { dictationSchema } from '../records/dictation.ts';
import { SHARING_SWITCHES } from '../records/sharing.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

/**
 * Spread into start-at-login and show-in-dock, which read and write one record through the same
 * pair of channels. Each names its own part of that record in `fields`.
 */
const presence = {
  area: 'general',
  tier: 'asked',
  change: 'amx:presence:set',
  current: 'amx:presence:get',
} as const;

export const generalActions = {
  notifications: actionLine({
    area: 'general',
    tier: 'asked',
    line: 'Turns on or off the notifications that a card waits.',
    change: 'amx:settings:notifications:set',
    current: 'amx:settings:notifications:get',
    value: z.strictObject({ enabled: z.boolean() }),
    toRequest: ({ enabled }) => [enabled],
    // The current value is a bare boolean; wrapping it gives it the shape that `value` takes as
    // input.
    readValue: (enabled) => ({ enabled }),
    done: ({ enabled }) => `notifications ${onOrOff(enabled)}`,
  }),

  sharing: actionLine({
    area: 'general',
    tier: 'asked',
    line: 'Turns on or off what the app shares about itself: "diagnostics" are anonymous events of the app, "contribution" shares decision records.',
    change: 'amx:settings:sharing:set',
    current: 'amx:settings:sharing:get',
    value: z.strictObject({ what: z.enum(SHARING_SWITCHES), enabled: z.boolean() }),
    toRequest: ({ what, enabled }) => [what, enabled],
    // The input names one switch at a time, but the current value shows both.
    readValue: ({ diagnostics, contribution }) => ({
      diagnostics: diagnostics.enabled,
      contribution: contribution.enabled,
    }),
    done: ({ what, enabled }) => `${what} ${onOrOff(enabled)}`,
  }),

  'cost-limit': actionLine({
    area: 'general',
    tier: 'own-words',
    line: `Says whether a task that costs more than $${COST_LIMIT_DEFAULT_USD} asks the captain before it goes on. A project's own limit is one of its settings.`,
    change: 'amx:settings:cost-limit:set',
    current: 'amx:settings:cost-limit:get',
    value: z.strictObject({ enabled: z.boolean() }),
    toRequest: ({ enabled }) => [enabled],
    readValue: (enabled) => ({ enabled }),
    done: ({ enabled }) => `asking before a task spends more ${onOrOff(enabled)}`,
  }),

  dictation: actionLine({
    area: 'general',
    tier: 'own-words',
    line: 'Turns dictation on or off, and sets the key that is held while speaking.',
    change: 'amx:settings:dictation:set',
    current: 'amx:settings:dictation:get',
    value: z.strictObject(dictationSchema.partial().shape),
    // The request wants both fields while the input may give just one. If dictation is on with key
    // k, the input { enabled: false } sends { enabled: false, key: k }. With `||` in place of `??`
    // that false would be lost and dictation would stay on.
    toRequest: ({ enabled, key }, current) => [
      { enabled: enabled ?? current.enabled, key: key ?? current.key },
    ],
    readValue: (current) => current,
    done: ({ enabled, key }) => `dictation ${onOrOff(enabled === true)}${key ? `, with ${key}` : ''}`,
  }),

  'voice-model': actionLine({
    area: 'general',
    tier: 'asked',
    line: 'Fetches the speech model that dictation needs, when it is not there yet.',
    change: 'amx:voice:ensure-model',
    current: 'amx:settings:dictation:get',
    value: z.strictObject({}),
    toRequest: () => [],
    readValue: () => null,
    /** Dictation asks for it by itself each time it starts. */
    trailOf: () => undefined,
    done: () => 'the speech model is there',
  }),

  'start-at-login': actionLine({
    ...presence,
    line: 'Starts Ambrovex when the captain logs in to this computer, or stops doing so.',
    fields: ['startAtLogin'],
    value: z.strictObject({ on: z.boolean() }),
    // The spread keeps showInDock. The new switch has to come after it, or the old value would
    // win.
    toRequest: ({ on }, current) => [{ ...current, startAtLogin: on }],
    readValue: ({ startAtLogin }) => ({ on: startAtLogin }),
    done: ({ on }) => `start at login ${onOrOff(on)}`,
  }),

  'show-in-dock': actionLine({
    ...presence,
    line: 'Shows Ambrovex in the Dock, or keeps it out.',
    // Only the wording depends on the platform; the schema and the request are the same
    // everywhere.
    lineOn: (platform) =>
      platform === 'darwin'
        ? 'Shows Ambrovex in the Dock, or keeps it out.'
        : 'Shows Ambrovex in the Dock of a Mac, or keeps it out. This computer has none.',
    fields: ['showInDock'],
    value: z.strictObject({ on: z.boolean() }),
    // The other switch, startAtLogin, is written back as it was read, so an outdated `current`
    // would bring back its old value.
    toRequest: ({ on }, current) => [{ ...current, showInDock: on }],
    readValue: ({ showInDock }) => ({ on: showInDock }),
    done: ({ on }) => (on ? 'shown in the Dock' : 'kept out of the Dock'),
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

function onOrOff(on: boolean): string {
  return on ? 'on' : 'off';
}
