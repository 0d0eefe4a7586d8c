import { z } from 'zod';
import { panelMountsSchema } from '../panels/panelMounts.ts';

/** Counts that nobody told are left out: they are unknown, never zero. */
const observedUsageSchema = z.object({
  input: z.number().optional(),
  output: z.number().optional(),
  cacheRead: z.number().optional(),
  cacheWrite: z.number().optional(),
  /** In US dollars. */
  cost: z.number().optional(),
});
export type ObservedUsage = z.infer<typeof observedUsageSchema>;

/** One thing of a conversation: what the model was served, what it answered, or what became of it. */
export const observedTurnSchema = z.object({
  id: z.string(),
  kind: z.enum(['user', 'op', 'context', 'assistant', 'tool', 'compaction', 'usage', 'error']),
  text: z.string(),
  at: z.number().optional(),
  toolName: z.string().optional(),
  usage: observedUsageSchema.optional(),
});
export type ObservedTurn = z.infer<typeof observedTurnSchema>;

/** What is recorded under one model's name. */
const modelUsageSchema = observedUsageSchema.extend({
  provider: z.string().nullable(),
  model: z.string().nullable(),
  /** Who named the model: its provider, or the app that asked for it. Null where no model is recorded. */
  attribution: z.enum(['served', 'requested']).nullable(),
});
export type ObservedModelUsage = z.infer<typeof modelUsageSchema>;

const backendSchema = z.enum(['pi', 'claude']).nullable();

export const observedSessionSchema = z.object({
  id: z.string(),
  title: z.string(),
  who: z.enum(['steerwright', 'crewmate']),
  backend: backendSchema,
  model: z.string().nullable(),
  usage: observedUsageSchema,
});
export type ObservedSession = z.infer<typeof observedSessionSchema>;

/** All sessions, and how the panels of others stand. */
export const observedListSchema = z.object({
  sessions: z.array(observedSessionSchema).readonly(),
  panels: z.object({
    enabled: z.boolean(),
    offReason: z.string().nullable(),
    mounts: panelMountsSchema,
  }),
});

export const observedDetailSchema = z.object({
  id: z.string(),
  /** "none" while there is no conversation yet. */
  status: z.string(),
  backend: backendSchema,
  /** Why the conversation can't be shown whole. */
  transcriptNote: z.string().nullable(),
  turns: z.array(observedTurnSchema).readonly(),
  threads: z
    .array(
      z.object({
        cardId: z.string(),
        title: z.string(),
        messages: z.array(
          z.object({
            id: z.number(),
            cardId: z.string(),
            who: z.string(),
            text: z.string(),
            at: z.number(),
          }),
        ),
      }),
    )
    .readonly(),
  usage: z.array(modelUsageSchema).readonly(),
  error: z.string().nullable(),
  /** It fails to sign in. */
  authFailure: z.boolean(),
});
export type ObservedDetail = z.infer<typeof observedDetailSchema>;
