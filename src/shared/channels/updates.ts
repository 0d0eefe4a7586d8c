import { z } from 'zod';
import { releaseNotesViewSchema, shownReleaseNoteSchema } from '../records/releaseNotes.ts';
import { updateInstallResultSchema, updateStatusSchema } from '../records/update.ts';
import { updateChannelSchema } from '../records/updateChannel.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import {
  homeChange,
  homeRead,
  type PushDeclarations,
  type RequestDeclarations,
  viewsChange,
  viewsRead,
} from './declaration.ts';

/** Each computer updates itself, so a window that shows another's steerwright asks its own program. */
export const updateRequests = {
  'amx:update:status': { request: noArguments, response: updateStatusSchema, ...homeRead },
  /** Looks for newer versions now. */
  'amx:update:check': { request: noArguments, response: updateStatusSchema, ...homeChange },
  'amx:update:channel': {
    request: z.tuple([updateChannelSchema]),
    response: updateStatusSchema,
    ...homeChange,
  },
  /** Opens the page that tells of the offered version. */
  'amx:update:open-release': { request: noArguments, response: okSchema, ...homeChange },
  /** Answers once the app is about to be replaced, or stays as it is. */
  'amx:update:install': { request: noArguments, response: updateInstallResultSchema, ...homeChange },
  /** Puts off an update that still waits for the crew's work. */
  'amx:update:later': { request: noArguments, response: updateStatusSchema, ...homeChange },
  'amx:release-notes': { request: noArguments, response: releaseNotesViewSchema, ...viewsRead },
  /** Shows a note about a version again; without one, the newest. */
  'amx:release-notes:show': {
    request: z.tuple([idSchema.nullish()]),
    response: shownReleaseNoteSchema.extend({ open: z.boolean() }),
    ...viewsChange,
  },
} as const satisfies RequestDeclarations;

export const updatePushes = {
  'amx:release-notes': { payload: releaseNotesViewSchema, surface: 'core' },
} as const satisfies PushDeclarations;
