import { z } from 'zod';

/** Whom the app asks its small judgements. */
export const answererSchema = z.discriminatedUnion('kind', [
  /** A model of the person's own accounts: "auto", or a provider and a model id. */
  z.object({ kind: z.literal('adapted'), offering: z.string().min(1) }),
  z.object({ kind: z.literal('native'), id: z.string().min(1) }),
  z.object({ kind: z.literal('openrouter'), model: z.string().min(1) }),
]);
export type Answerer = z.infer<typeof answererSchema>;

/** The choice of an answerer, and the outside models that the person lets the app reach. Never a credential. */
export const decisionsSettingsSchema = z.object({
  version: z.literal(1),
  answerer: answererSchema,
  egress: z.record(
    z.string(),
    z.object({
      enabled: z.boolean(),
      /** The approval that the person gave; a later use can need a later one. */
      consentedVersion: z.int().optional(),
    }),
  ),
});
export type DecisionsSettings = z.infer<typeof decisionsSettingsSchema>;

export const DEFAULT_DECISIONS: DecisionsSettings = {
  version: 1,
  answerer: { kind: 'adapted', offering: 'auto' },
  egress: {},
};

/** By use id, whether the answerer is asked for it; a use that isn't here follows its own default. */
export const decisionUsesSchema = z.record(z.string(), z.object({ on: z.boolean() }));
export type DecisionUses = z.infer<typeof decisionUsesSchema>;
