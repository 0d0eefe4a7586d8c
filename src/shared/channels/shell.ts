import { z } from 'zod';
import { noArguments } from './common.ts';
import type { RequestDeclarations } from './declaration.ts';

export const healthcheckSchema = z.object({
  ok: z.literal(true),
  version: z.string(),
  platform: z.string(),
  protocolVersion: z.string(),
  /** Open: a name this build does not know is kept. */
  capabilities: z.array(z.string()),
  changes: z.array(z.string()).default([]),
});

export const shellRequests = {
  'amx:app:healthcheck': {
    request: noArguments,
    response: healthcheckSchema,
    surface: 'core',
    reach: 'views',
    effect: 'read',
  },
} as const satisfies RequestDeclarations;
