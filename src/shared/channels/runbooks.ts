import { z } from 'zod';
import { idSchema } from './common.ts';
import { homeRead, type RequestDeclarations } from './declaration.ts';

export const runbookRequests = {
  /** A folder to open on the home: that of the person's own runbooks, or a copy of one runbook to look at. */
  'amx:runbooks:folder': { request: z.tuple([idSchema.nullish()]), response: z.string(), ...homeRead },
} as const satisfies RequestDeclarations;
