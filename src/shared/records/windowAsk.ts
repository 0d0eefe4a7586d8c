import { z } from 'zod';

/** What each computer's window keeps as its own: the request that changes it, and the one that reads it. */
export const WINDOW_VALUE_OF = {
  'amx:settings:appearance:set': 'amx:settings:appearance:get',
  'amx:settings:crew-grouping:set': 'amx:settings:crew-grouping:get',
  'amx:settings:key-reminders:set': 'amx:settings:key-reminders:get',
  'amx:settings:layout:set': 'amx:settings:layout:get',
} as const;

export type WindowValueChannel = keyof typeof WINDOW_VALUE_OF;

export function isWindowValueChannel(channel: string): channel is WindowValueChannel {
  return Object.hasOwn(WINDOW_VALUE_OF, channel);
}

/** Asks a window of another computer to change what it keeps as its own. */
export const windowAskedSchema = z.object({
  id: z.string(),
  channel: z.string().refine(isWindowValueChannel),
  args: z.array(z.unknown()),
});
export type WindowAsked = z.infer<typeof windowAskedSchema>;

/** What became of it, with the value just before the change and after it. */
export const windowAnswerSchema = z.discriminatedUnion('ok', [
  z.object({ ok: z.literal(true), result: z.unknown(), from: z.unknown(), to: z.unknown() }),
  z.object({ ok: z.literal(false), error: z.string() }),
]);
export type WindowAnswer = z.infer<typeof windowAnswerSchema>;
