import { z } from 'zod';

/** What each computer's window keeps as its own: the request that changes it, and the one that reads it. */
export const WINDOW_VALUE_OF = {
  'amx:settings:appearance:set': 'amx:settings:appearance:get',
  'amx:settings:crew-grouping:set': 'amx:settings:crew-grouping:get',
  'amx:settings:key-reminders:set': 'amx:settings:key-reminders:get',
  'amx:settings:layout:set': 'amx:settings:layout:get',
} as const;

export type WindowValueChannel = keyof typeof WINDOW_VALUE_OF;
export type WindowReadChannel = (typeof WINDOW_VALUE_OF)[WindowValueChannel];

const READS: ReadonlySet<string> = new Set(Object.values(WINDOW_VALUE_OF));

export function isWindowValueChannel(channel: string): channel is WindowValueChannel {
  return Object.hasOwn(WINDOW_VALUE_OF, channel);
}

export function isWindowReadChannel(channel: string): channel is WindowReadChannel {
  return READS.has(channel);
}

/** Asks a window of another computer to change what it keeps as its own, or to tell it. */
export const windowAskedSchema = z.object({
  id: z.string(),
  channel: z.union([z.string().refine(isWindowValueChannel), z.string().refine(isWindowReadChannel)]),
  args: z.array(z.unknown()),
  /** The only fields that change. All others stay as the window has them by then. */
  fields: z.array(z.string()).optional(),
});
export type WindowAsked = z.infer<typeof windowAskedSchema>;

/** What became of it, with the value just before the change and after it. */
export const windowAnswerSchema = z.discriminatedUnion('ok', [
  z.object({ ok: z.literal(true), result: z.unknown(), from: z.unknown(), to: z.unknown() }),
  z.object({ ok: z.literal(false), error: z.string() }),
]);
export type WindowAnswer = z.infer<typeof windowAnswerSchema>;
