import { z } from 'zod';
import { feedLineSchema } from '../records/feedLine.ts';
import {
  usageQuerySchema,
  usageSummarySchema,
  usageTaskCostsSchema,
  usageTasksQuerySchema,
  usageTasksSchema,
} from '../records/usageSummary.ts';
import { noArguments } from './common.ts';
import { type RequestDeclarations, viewsRead } from './declaration.ts';

export const activityRequests = {
  'amx:feed:recent': { request: noArguments, response: z.array(feedLineSchema), ...viewsRead },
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
