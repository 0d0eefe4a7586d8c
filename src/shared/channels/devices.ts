import { z } from 'zod';
import { joinResultSchema, thisMacSchema } from '../records/thisMac.ts';
import { noArguments, okSchema } from './common.ts';
import { hostChange, hostRead, type PushDeclarations, type RequestDeclarations } from './declaration.ts';

export const deviceRequests = {
  'amx:devices:this-mac': { request: noArguments, response: thisMacSchema, ...hostRead },
  /** Shows another computer's steerwright in this window, by the link it printed. */
  'amx:devices:join': {
    request: z.tuple([z.string().max(4096)]),
    response: joinResultSchema,
    ...hostChange,
  },
  /** Stops showing it, and brings this computer's own steerwright back. */
  'amx:devices:leave': { request: noArguments, response: okSchema, ...hostChange },
} as const satisfies RequestDeclarations;

export const devicePushes = {
  'amx:devices:this-mac': { payload: thisMacSchema, surface: 'host' },
} as const satisfies PushDeclarations;
