import { z } from 'zod';
import { OPENROUTER_PROVIDER_ID } from '../providers.ts';

/** Whom the app asks its small judgements. */
export const answererSchema = z.discriminatedUnion('kind', [
  /** A model of the person's own accounts: "auto", or a provider and a model id. */
  z.object({ kind: z.literal('adapted'), offering: z.string().min(1) }),
  z.object({ kind: z.literal('native'), id: z.string().min(1) }),
  z.object({ kind: z.literal('openrouter'), model: z.string().min(1) }),
  /** A decision model that another provider of the person's accounts lists. */
  z.object({ kind: z.literal('provider'), provider: z.string().min(1), model: z.string().min(1) }),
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

/** The endpoint outside that an answerer is reached at, as the consent names it; nothing for the person's own models. */
export function egressOf(answerer: Answerer): string | undefined {
  switch (answerer.kind) {
    case 'adapted':
      return undefined;
    case 'native':
      return answerer.id;
    case 'openrouter':
      return OPENROUTER_PROVIDER_ID;
    case 'provider':
      return answerer.provider;
  }
}

/** A decision model that a provider lists, as the settings name it. */
export function decisionAnswererFor(provider: string, model: string): Answerer {
  return provider === OPENROUTER_PROVIDER_ID
    ? { kind: 'openrouter', model }
    : { kind: 'provider', provider, model };
}

/** By use id, whether the answerer is asked for it; a use that isn't here follows its own default. */
export const decisionUsesSchema = z.record(z.string(), z.object({ on: z.boolean() }));
export type DecisionUses = z.infer<typeof decisionUsesSchema>;
