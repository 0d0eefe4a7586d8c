import { z } from 'zod';
import { decisionsSettingsSchema } from './decisions.ts';

/** What the captain says yes to where an answer of their own models costs or changes something by itself. */
export const disclosureSchema = z.object({ shared: z.string(), cost: z.string(), choice: z.string() });
export type Disclosure = z.infer<typeof disclosureSchema>;

export const decisionUseViewSchema = z.object({
  id: z.string(),
  name: z.string(),
  /** What it does. */
  line: z.string(),
  on: z.boolean(),
  kind: z.enum(['always-on', 'switchable']),
  /** Turning it on takes an approval that the person has not given yet. */
  needsApproval: z.boolean(),
  disclosure: disclosureSchema.optional(),
});
export type DecisionUseView = z.infer<typeof decisionUseViewSchema>;

const nativeViewSchema = z.object({
  id: z.string(),
  name: z.string(),
  vendor: z.string(),
  state: z.enum(['ready', 'key-rejected', 'absent']),
  keyStored: z.boolean(),
  consented: z.boolean(),
  last: z.object({ value: z.string(), tokens: z.number().optional() }).optional(),
});
export type NativeDecisionView = z.infer<typeof nativeViewSchema>;

/** Who answers the app's small questions, and which it may ask. Whether a key is stored, never the key. */
export const decisionsViewSchema = z.object({
  settings: decisionsSettingsSchema,
  /** The approval that the person gave for whoever answers now. */
  stateVersion: z.int(),
  approvalVersion: z.int(),
  natives: z.array(nativeViewSchema),
  /** The decision models that the connected accounts list. */
  offerings: z.array(
    z.object({
      provider: z.string(),
      name: z.string(),
      models: z.array(z.object({ id: z.string(), name: z.string() })),
    }),
  ),
  uses: z.array(decisionUseViewSchema),
});
export type DecisionsView = z.infer<typeof decisionsViewSchema>;

export const decisionUseChangeSchema = z.strictObject({
  id: z.string(),
  on: z.boolean(),
  /** The captain let the outside model that answers have this use as well. */
  approve: z.boolean().optional(),
  /** The captain read what the use costs and said yes. */
  agreed: z.boolean().optional(),
});
export type DecisionUseChange = z.infer<typeof decisionUseChangeSchema>;
