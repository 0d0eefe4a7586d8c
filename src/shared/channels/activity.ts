import { z } from 'zod';
import { feedLineSchema } from '../records/feedLine.ts';
import { usageQuerySchema, usageSummarySchema, usageTasksSchema } from '../records/usageSummary.ts';
import { noArguments } from './common.ts';
import { type RequestDeclarations, viewsRead } from './declaration.ts';

const USAGE_TASKS_MAX = 500;

export const activityRequests = {
  'amx:feed:recent': { request: noArguments, response: z.array(feedLineSchema), ...viewsRead },
  'amx:usage:summary': {
    request: z.tuple([usageQuerySchema]),
    response: usageSummarySchema,
    ...viewsRead,
  },
  'amx:usage:tasks': {
    request: z.tuple([usageQuerySchema.extend({ limit: z.int().min(1).max(USAGE_TASKS_MAX) })]),
    response: usageTasksSchema,
    ...viewsRead,
  },
} as const satisfies RequestDeclarations;
