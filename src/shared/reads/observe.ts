import { z } from 'zod';
import type { ZwEvent } from '../records/event.ts';
import { type NamedRead, namedRead } from './namedRead.ts';

const session = z.strictObject({ id: z.string().min(1) });

/** The agents' own conversations, in builds that are tried out. */
export const observeReads = {
  'observe.sessions': namedRead({
    channel: 'amx:observe:sessions',
    args: z.strictObject({}),
    toRequest: () => [],
    invalidate: { everyMs: 2_000 },
  }),
  /** A client may write down what it said after its turn has ended. */
  'observe.session': namedRead({
    channel: 'amx:observe:session',
    args: session,
    toRequest: ({ id }) => [id],
    invalidate: {
      events: (event, { id }) => isOf(event, id) && event.type !== 'assistant_delta',
      everyMs: 5_000,
      atMostEveryMs: 1_000,
    },
  }),
  'observe.live': namedRead({
    channel: 'amx:observe:live',
    args: session,
    toRequest: ({ id }) => [id],
    invalidate: { events: (event, { id }) => isOf(event, id) },
  }),
} as const satisfies Readonly<Record<string, NamedRead>>;

function isOf(event: ZwEvent, id: string): boolean {
  return 'taskId' in event && event.taskId === id;
}
