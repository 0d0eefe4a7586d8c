import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import { INTEGRATION_EFFECTS } from '../../shared/integrations/integrationsView.ts';

/** What a service asks the captain before it acts. */
export const confirmingSchema = z.object({
  /** The service's own words; between their marks where a call is kept. */
  question: z.string(),
  /** By which its binding knows the question again. */
  state: z.string(),
});
export type IntegrationConfirming = z.infer<typeof confirmingSchema>;

/** A call that waits for the captain's click, as it will run. */
export const integrationAskSchema = z.object({
  id: z.string(),
  at: z.number(),
  /** The row's id. */
  integration: z.string(),
  /** The row's name when it was kept. */
  place: z.string(),
  /** Whose it was then: a yes for one account is none for another. */
  account: z.string().optional(),
  action: z.string(),
  /** What its card says that it does: a call that does more by now doesn't run. */
  effect: z.enum(INTEGRATION_EFFECTS),
  /** Only the service itself says so: nobody looked into it. */
  claimed: z.literal(true).optional(),
  /** As JSON text. */
  input: z.string(),
  /** Shows what the call is about. */
  page: z.string().optional(),
  /** Why the caller needs it, in the caller's words. */
  reason: z.string().optional(),
  /** The key of the panel that asks. */
  panel: z.string().optional(),
  confirming: confirmingSchema.optional(),
  /** The label of words that it may quote, where they may be kept for some days only. */
  kept: z.object({ label: z.string(), keptDays: z.number() }).optional(),
});
export type IntegrationAsk = z.infer<typeof integrationAskSchema>;

export type IntegrationApprovalChoice = 'always' | 'once' | 'deny';

export type IntegrationOutcome =
  | { readonly kind: 'answered' }
  | {
      readonly kind: 'refused';
      readonly why: string /** The service's own words. */;
      readonly confirming?: string;
    }
  /** It left, and may have taken effect. */
  | { readonly kind: 'unknown'; readonly why: string };

/** What the captain's click came to. */
export interface IntegrationAskSent {
  readonly ok: boolean;
  readonly ask: IntegrationAsk;
  /** The action's name. */
  readonly call: string;
  /** The row's name now. */
  readonly place: string;
  readonly outcome: IntegrationOutcome;
  /** As its caller may read it. */
  readonly answer?: string;
}

export function newAskId(): string {
  return `ia${randomBytes(6).toString('hex')}`;
}

/** What a call does. */
export type SameCall = Pick<IntegrationAsk, 'account' | 'action' | 'confirming' | 'input' | 'integration'>;

/** Why a call to a service that is gone didn't run. */
export function removedWords({ place }: Pick<IntegrationAsk, 'place'>): string {
  return `${place} was removed. Nothing was sent.`;
}

/** Whether both would do the same. */
export function isSameCall(one: SameCall, other: SameCall): boolean {
  return (
    one.integration === other.integration &&
    one.account === other.account &&
    one.action === other.action &&
    one.input === other.input &&
    one.confirming?.state === other.confirming?.state
  );
}
