import { z } from 'zod';
import { idSchema } from './common.ts';
import { type RequestDeclarations, viewsChange } from './declaration.ts';

export const taskRequests = {
  /** Shows the record of a task, named by its id or its key, in the window. */
  'amx:tasks:show': {
    request: z.tuple([idSchema]),
    response: z.object({ id: z.string(), key: z.string(), title: z.string() }),
    ...viewsChange,
  },
} as const satisfies RequestDeclarations;
