import { z } from 'zod';

/** One constraint on the work. A kind that this build no longer has stays as it was saved. */
const constraintSchema = z.looseObject({ kind: z.string(), text: z.string().optional() });
export type IntentConstraint = z.infer<typeof constraintSchema>;

/** What a task is for: the steerwright's reading of it beside the captain's own words. */
export interface SpawnIntent {
  readonly goal: string;
  /** Word for word; empty when the captain gave none for this step. */
  readonly userWords: string;
  readonly constraints?: readonly IntentConstraint[] | undefined;
  readonly deliveryNote?: string | undefined;
  /** Absent for ordinary work. */
  readonly kind?: string | undefined;
}

/** The form in which the agents' tools send an intent and in which it is saved. */
export const wireIntentSchema = z.looseObject({
  goal: z.string(),
  user_words: z.string().default(''),
  constraints: z.array(constraintSchema).optional(),
  delivery_note: z.string().optional(),
  kind: z.string().optional(),
});
export type WireIntent = z.infer<typeof wireIntentSchema>;

export function intentFromWire(wire: WireIntent): SpawnIntent {
  return {
    goal: wire.goal,
    userWords: wire.user_words,
    ...(wire.constraints && { constraints: wire.constraints }),
    ...(wire.delivery_note !== undefined && { deliveryNote: wire.delivery_note }),
    ...(wire.kind !== undefined && { kind: wire.kind }),
  };
}

export function intentToWire(intent: SpawnIntent): WireIntent {
  return {
    goal: intent.goal,
    user_words: intent.userWords,
    constraints: intent.constraints && [...intent.constraints],
    delivery_note: intent.deliveryNote,
    kind: intent.kind,
  };
}
