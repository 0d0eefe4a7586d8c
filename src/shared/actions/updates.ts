/*
 * Describes the actions around updates: choosing the channel, looking for a newer version, opening
 * the release page and showing the notes of a version. The first three read the update status as
 * their current state, the last the list of notes.
 */
import { z } from 'zod';
import { updateChannelSchema } from '../records/updateChannel.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

export const updateActions = {
  'update-channel': actionLine({
    area: 'updates',
    tier: 'own-words',
    line: 'Chooses which updates this installation is offered: "stable" releases, or "alpha", which come earlier and are tried out less.',
    change: 'amx:update:channel',
    current: 'amx:update:status',
    value: z.strictObject({ channel: updateChannelSchema }),
    toRequest: ({ channel }) => [channel],
    readValue: ({ channel }) => ({ channel }),
    done: ({ channel }) => `updates follow the ${channel} releases`,
  }),

  'update-check': actionLine({
    area: 'updates',
    tier: 'asked',
    line: 'Looks whether a newer Ambrovex is there. Only the captain installs it, in Settings, General.',
    change: 'amx:update:check',
    current: 'amx:update:status',
    value: z.strictObject({}),
    toRequest: () => [],
    // Passes on five fields of the status by name; the others stay out.
    readValue: ({ currentVersion, latestVersion, updateAvailable, notice, problem }) => ({
      ...{ currentVersion, latestVersion, updateAvailable, notice, problem },
    }),
    /** A look changes nothing. */
    trailOf: () => undefined,
    done: () => 'looked for updates',
  }),

  'release-page': actionLine({
    area: 'updates',
    tier: 'asked',
    line: 'Opens the page that tells of the offered version, or of all versions when none is offered.',
    change: 'amx:update:open-release',
    current: 'amx:update:status',
    value: z.strictObject({}),
    toRequest: () => [],
    // Opening a page leaves no state to read back, and trailOf leaves nothing to tell of as a
    // change.
    readValue: () => null,
    trailOf: () => undefined,
    done: () => 'opened the page of releases',
  }),

  'show-whats-new': actionLine({
    area: 'updates',
    tier: 'asked',
    line: 'Shows the note about a version again, or the newest one.',
    change: 'amx:release-notes:show',
    current: 'amx:release-notes',
    value: z.strictObject({ version: z.string().min(1).optional() }),
    // The list has one argument even without a version; it is then undefined, which asks for the
    // newest note.
    toRequest: ({ version }) => [version],
    // Gives the versions that have a note, the values that `version` can take.
    readValue: ({ notes }) => ({ versions: notes.map(({ version }) => version) }),
    // The name comes from the result, since the request may not have said which version was meant.
    trailOf: (_args, { name }) => ({ name }),
    done: ({ name }) => `showed what's new in ${name}`,
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;
