import { z } from 'zod';
import { computerResourcesSchema, RESOURCE_REFRESH_MS } from '../records/resources.ts';
import { freshReadingSchema, panelReading } from '../words/panelViews.ts';
import { type NamedRead, namedRead } from './namedRead.ts';

const shownSchema = z.object({
  computers: z.array(
    computerResourcesSchema.extend({
      reading: z.union([freshReadingSchema, z.object({ status: z.literal('unknown'), reason: z.string() })]),
    }),
  ),
});

export const computerReads = {
  /** What the crew's computers have left, and which task uses what. They are looked at only while somebody holds this. */
  'computers.resources': namedRead({
    channel: 'amx:computers:resources',
    args: z.strictObject({}),
    toRequest: () => [],
    invalidate: { everyMs: RESOURCE_REFRESH_MS },
    shown: {
      schema: shownSchema,
      of: ({ computers }) => ({
        computers: computers.map((computer) => ({ ...computer, reading: panelReading(computer.reading) })),
      }),
    },
  }),
} as const satisfies Readonly<Record<string, NamedRead>>;
