import { z } from 'zod';
import type { SecretAskAnswer } from '../../shared/records/secretAsk.ts';
import type { SecretBringAnswer } from '../../shared/records/secretBring.ts';
import type { SecretEntry } from '../../shared/records/secretsView.ts';
import {
  SECRET_LABEL_MAX_CHARS,
  secretIntentSchema,
  secretReasonSchema,
  type UseReceipt,
} from '../../shared/records/secretUse.ts';

/** What one task's shell can do with secrets. Whatever is asked is checked here: callers pass on what they were sent. */
export interface SecretsCommand {
  inject(injection: unknown): Promise<UseReceipt>;
  /** Has a registered owner of outside requests send one, whose answer that owner alone gets. */
  // Waits for its first such owner.
  broker(use: unknown): Promise<UseReceipt>;
  /** Withdraws a waiting use by the asker's own name for it. */
  cancel(id: string): Promise<UseReceipt | undefined>;
  askToKeep(ask: unknown): Promise<SecretAskAnswer>;
  cancelAsk(id: string): Promise<boolean>;
  /** Its paths are meant as in `cwd`. */
  bring(request: unknown, cwd?: string): Promise<SecretBringAnswer>;
  /** The uses of this task, newest first. */
  receipts(): Promise<readonly UseReceipt[]>;
  /** Tells how a use would go, and runs nothing. */
  check(use: object): Promise<UseCheck>;
}

export interface UseCheck {
  /** By what the captain decided before: it would run at once, be refused, or ask them. */
  readonly check: 'allowed' | 'never' | 'asks' | 'unavailable';
  readonly help?: string | undefined;
}

/** The secrets that crewmates may name. */
export interface SecretsCatalog {
  list(): Promise<readonly SecretEntry[]>;
}

/** Keys that the app needs for its own services, such as a sign-in. Having given them was the consent. */
export interface AppKeys {
  /** Whether this computer keeps secrets at all. */
  offered(): boolean;
  /** The reference under which the value is kept; nothing while the store is locked. `replaces` keeps its reference. */
  keepHidden(
    label: string,
    value: string | Uint8Array,
    how: { readonly keptFor: NonNullable<SecretEntry['keptFor']>; readonly replaces?: string },
  ): Promise<string | undefined>;
  /** False while the store is locked: then it is still there. */
  forgetHidden(ref: string): Promise<boolean>;
  /** The references that are kept for programs; nothing while the store is locked. */
  programKeys(): Promise<readonly string[] | undefined>;
  /** Gives a kept value out for `purpose`, which the history tells. "gone" is for good, "locked" isn't. */
  release(ref: string, purpose: string, reason?: string): Promise<ReleasedKey>;
}

export type ReleasedKey =
  /** The bytes are the caller's, who fills them with zeros after use. */
  { readonly kind: 'value'; readonly bytes: Uint8Array } | { readonly kind: 'locked' | 'gone' };

export interface HttpCredential {
  readonly ref: string;
  readonly delivery:
    | { readonly kind: 'header'; readonly name: string; readonly prefix?: string }
    | { readonly kind: 'form'; readonly name: string };
}

/** One request to the outside, as its owner checked it. The credentials are put in only as it is sent. */
export interface BoundHttpRequest {
  readonly url: string;
  readonly method: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: string;
  readonly form?: Readonly<Record<string, string>>;
  readonly credentials: Readonly<Record<string, HttpCredential>>;
  /** What it does, in its owner's words. */
  readonly operation: string;
  /** Its owner says that it changes nothing. */
  readonly read: boolean;
}

const brokerInputSchema = z.strictObject({
  id: secretIntentSchema,
  reason: secretReasonSchema,
  /** The name under which the owner was registered. */
  broker: z.string().max(SECRET_LABEL_MAX_CHARS),
  /** That owner's own arguments. */
  input: z.json(),
});
export type BrokerInput = Readonly<z.infer<typeof brokerInputSchema>>;

export function validBrokerInput(input: unknown): BrokerInput {
  const { data } = brokerInputSchema.safeParse(input);
  if (!data) throw new Error('Invalid request for a secret.');
  return data;
}

/** An owner of outside requests that need a secret: it describes each, and never holds the value. */
export interface SecretBroker {
  readonly name: string;
  bind(input: unknown): Promise<BoundHttpRequest>;
}
