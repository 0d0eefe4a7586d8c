/*
 * Describes two actions that move the window: one opens a task's record, the other Settings at a
 * section. Neither has a state to read back, so readValue gives null in both.
 */
import { z } from 'zod';
import { SETTINGS_SECTION_NAMES } from '../records/settingsSections.ts';
import { settingsSectionName } from '../words/settingsSectionName.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

export const showingActions = {
  'show-task': actionLine({
    area: 'general',
    tier: 'asked',
    line: "Opens a task's record in the window, by its key.",
    change: 'amx:tasks:show',
    current: 'amx:conversation:state',
    value: z.strictObject({ task: z.string().min(1) }),
    toRequest: ({ task }) => [task],
    /** What the window shows is the captain's; there is nothing to read back. */
    readValue: () => null,
    trailOf: (_args, { key, title }) => ({ key, title }),
    // A task can come without a key, given as an empty string; then the title stands alone, with
    // no stray space before it.
    done: ({ key, title }) => `opened ${key === '' ? '' : `${key} `}"${title}"`,
  }),

  'show-settings': actionLine({
    area: 'general',
    tier: 'asked',
    line: 'Opens Settings in the window at a section; "item" is the task key of a project there, or the id of an automation.',
    change: 'amx:settings:show',
    current: 'amx:conversation:state',
    value: z.strictObject({ section: z.enum(SETTINGS_SECTION_NAMES), item: z.string().min(1).optional() }),
    // Without an item the list has one argument, not a second that is undefined.
    toRequest: ({ section, item }) => (item === undefined ? [section] : [section, item]),
    readValue: () => null,
    // Takes the arguments apart again; `item` is undefined when the list had one entry, and done
    // then names the section alone.
    trailOf: ([section, item]) => ({ section, item }),
    targetOf: ({ section }) => section,
    done: ({ section, item }) =>
      `opened Settings at ${settingsSectionName(section)}${item ? `, ${item}` : ''}`,
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;
