import { z } from 'zod';
import { noArguments } from './common.ts';
import { homeRead, hostRead, type RequestDeclarations } from './declaration.ts';

/** Secrets stay on the home: no view asks for them. */
export const secretRequests = {
  /** What happened with the secrets, as text to export; null when there is nothing. */
  'amx:secrets:history': { request: noArguments, response: z.string().nullable(), ...homeRead },
  /** Saves that text where the person says. */
  'amx:secrets:export': {
    request: noArguments,
    response: z.object({ saved: z.boolean() }),
    ...hostRead,
  },
} as const satisfies RequestDeclarations;
