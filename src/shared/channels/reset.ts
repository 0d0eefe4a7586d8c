import { z } from 'zod';
import { resetAnswerSchema, resetScopeSchema } from '../records/reset.ts';
import { noArguments } from './common.ts';
import { homeChange, homeRead, type RequestDeclarations, viewsChange } from './declaration.ts';

export const resetRequests = {
  /** Removes every task, with all that was said and kept around it. */
  'amx:retention:purge': {
    request: noArguments,
    response: z.object({ purgedTasks: z.int() }),
    ...viewsChange,
  },
  'amx:reset:scope': { request: noArguments, response: resetScopeSchema, ...homeRead },
  /** Takes this computer's app back to how it was just installed, once its system has confirmed the person. */
  'amx:reset:start': { request: noArguments, response: resetAnswerSchema, ...homeChange },
} as const satisfies RequestDeclarations;
