import { z } from 'zod';
import { runbookCopySchema, runbookViewSchema } from '../records/runbook.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import {
  homeRead,
  type PushDeclarations,
  type RequestDeclarations,
  viewsChange,
  viewsRead,
} from './declaration.ts';

export const runbookRequests = {
  /** A folder to open on the home: that of the person's own runbooks, or a copy of one runbook to look at. */
  'amx:runbooks:folder': { request: z.tuple([idSchema.nullish()]), response: z.string(), ...homeRead },
  /** Makes a runbook of the person's own with all that a built-in holds. */
  'amx:runbooks:copy': {
    request: z.tuple([runbookCopySchema]),
    response: runbookViewSchema,
    ...viewsChange,
  },
  'amx:settings:runbooks:get': {
    request: noArguments,
    response: z.array(runbookViewSchema),
    ...viewsRead,
  },
  /** Answers all of them: turning one on can turn another off. */
  'amx:settings:runbooks:set': {
    request: z.tuple([idSchema, z.boolean()]),
    response: z.array(runbookViewSchema),
    ...viewsChange,
  },
} as const satisfies RequestDeclarations;

export const runbookPushes = {
  /** A runbook came, went, or was turned on or off: read them again. */
  'amx:runbooks:changed': { payload: okSchema, surface: 'core' },
} as const satisfies PushDeclarations;
