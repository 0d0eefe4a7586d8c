/*
 * Declares the request channels for the recent feed and for usage: each entry pairs a tuple of
 * positional arguments with the schema of its answer, then spreads in where it is answered, who
 * may ask and whether answering may change anything.
 */
import { z } from 'zod';
import { feedLineSchema } from '../records/feedLine.ts';
import {
  usageConnectionSavedSchema,
  usageConnectionSaveSchema,
  usageConnectionViewSchema,
} from '../records/usageConnection.ts';
import {
  usageQuerySchema,
  usageSummarySchema,
  usageTaskCostsSchema,
  usageTasksQuerySchema,
  usageTasksSchema,
} from '../records/usageSummary.ts';
import { noArguments, okSchema } from './common.ts';
import { homeChange, homeRead, type RequestDeclarations, viewsRead } from './declaration.ts';

/**
 * The connection channels spread home access, so a paired view can't ask for them, while the feed
 * and the usage figures are open to views. The `satisfies` check refuses an entry that lacks one
 * of these parts, yet keeps each channel's exact types.
 */
export const activityRequests = {
  'amx:feed:recent': { request: noArguments, response: z.array(feedLineSchema), ...viewsRead },
  /** The captain's own collector of usage, whose headers hold keys. */
  'amx:usage:connection:get': { request: noArguments, response: usageConnectionViewSchema, ...homeRead },
  'amx:usage:connection:save': {
    request: z.tuple([usageConnectionSaveSchema]),
    response: usageConnectionSavedSchema,
    ...homeChange,
  },
  'amx:usage:connection:remove': { request: noArguments, response: okSchema, ...homeChange },
  'amx:usage:summary': {
    request: z.tuple([usageQuerySchema]),
    response: usageSummarySchema,
    ...viewsRead,
  },
  'amx:usage:tasks': {
    request: z.tuple([usageTasksQuerySchema]),
    response: usageTasksSchema,
    ...viewsRead,
  },
  'amx:usage:task-costs': {
    request: z.tuple([usageQuerySchema]),
    response: usageTaskCostsSchema,
    ...viewsRead,
  },
} as const satisfies RequestDeclarations;
