import { z } from 'zod';
import { zwEventSchema } from '../records/event.ts';
import type { PushDeclarations } from './declaration.ts';

export const eventPushes = {
  'amx:event': { payload: zwEventSchema, surface: 'core' },
  /** The events of one pass, in order. */
  'amx:events': { payload: z.array(zwEventSchema), surface: 'host' },
} as const satisfies PushDeclarations;
