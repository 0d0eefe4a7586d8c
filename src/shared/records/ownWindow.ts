import { z } from 'zod';

/** One thing that a core started by a command asks of the window beside it. */
export const ownWindowAskSchema = z.discriminatedUnion('kind', [
  /** Reads the entry that starts the command at login, after changing it where `set` says so. */
  z.object({ kind: z.literal('start-at-login'), set: z.boolean().optional() }),
]);
export type OwnWindowAsk = z.infer<typeof ownWindowAskSchema>;

export const ownWindowAskedSchema = z.object({ id: z.string(), ask: ownWindowAskSchema });
export type OwnWindowAsked = z.infer<typeof ownWindowAskedSchema>;

export const ownWindowAnswerSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('start-at-login'), enabled: z.boolean() }),
]);
export type OwnWindowAnswer = z.infer<typeof ownWindowAnswerSchema>;
