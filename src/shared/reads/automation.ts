import { z } from 'zod';
import { automationSpecSchema } from '../records/automation.ts';
import { type NamedRead, namedRead } from './namedRead.ts';

/** A close on another computer may have kept one more. */
const KEPT_AGAIN_MS = 60_000;
const CHANGED = { pushes: ['amx:automation:changed'] } as const;

export const automationReads = {
  /** Jobs that outlived their tasks. */
  'automation.kept': namedRead({
    channel: 'amx:automation:kept',
    args: z.strictObject({}),
    toRequest: () => [],
    invalidate: { ...CHANGED, everyMs: KEPT_AGAIN_MS },
  }),
  /** The captain's rules, and the events that rules can listen to. */
  'automation.rules': namedRead({
    channel: 'amx:automation:list',
    args: z.strictObject({}),
    toRequest: () => [],
    invalidate: CHANGED,
  }),
  'automation.preview': namedRead({
    channel: 'amx:automation:preview',
    args: z.strictObject({ spec: automationSpecSchema }),
    toRequest: ({ spec }) => [spec],
    invalidate: CHANGED,
  }),
} as const satisfies Readonly<Record<string, NamedRead>>;
