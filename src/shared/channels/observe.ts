import { z } from 'zod';
import { observedDetailSchema, observedListSchema } from '../records/observe.ts';
import { idSchema, noArguments } from './common.ts';
import { homeRead, type RequestDeclarations } from './declaration.ts';

/** The agents' own conversations, which never leave the computer that they lie on. */
export const observeRequests = {
  'amx:observe:enabled': { request: noArguments, response: z.boolean(), ...homeRead },
  'amx:observe:sessions': {
    request: noArguments,
    response: observedListSchema,
    ...homeRead,
  },
  'amx:observe:session': { request: z.tuple([idSchema]), response: observedDetailSchema, ...homeRead },
  /** What the session is writing now. */
  'amx:observe:live': {
    request: z.tuple([idSchema]),
    response: z.object({ id: z.string(), text: z.string() }),
    ...homeRead,
  },
} as const satisfies RequestDeclarations;
