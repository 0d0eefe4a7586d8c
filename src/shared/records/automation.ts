import { z } from 'zod';

/** The one rule that the heartbeat wake brings. Rules that are made get eight random characters, never this. */
export const HEARTBEAT_RULE_ID = 'heartbeat';

/** What narrows the events of a rule: a value for each of the event's filters that is set. */
export const automationEventFilterSchema = z.record(z.string(), z.string());
export type AutomationEventFilter = z.infer<typeof automationEventFilterSchema>;

const clockTime = {
  hour: z.int().min(0).max(23),
  minute: z.int().min(0).max(59),
  /** An IANA name; without one the rule follows the home's own clock. */
  timeZone: z.string().optional(),
};

/** When a rule fires. */
export const automationSpecSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('every'), minutes: z.int().min(1) }),
  z.strictObject({ kind: z.literal('daily'), ...clockTime }),
  /** Days are 0 for Sunday to 6 for Saturday. */
  z.strictObject({
    kind: z.literal('weekly'),
    days: z.array(z.int().min(0).max(6)).min(1),
    ...clockTime,
  }),
  z.strictObject({ kind: z.literal('once'), at: z.number() }),
  z.strictObject({
    kind: z.literal('event'),
    integration: z.string(),
    event: z.string(),
    filter: automationEventFilterSchema.optional(),
    /** A condition in words, which the steerwright weighs each event against. */
    waitsFor: z.string().optional(),
  }),
]);
export type AutomationSpec = z.infer<typeof automationSpecSchema>;

/** A draft waits for the captain's review; a rule for one moment is completed once it fired. */
export const AUTOMATION_STATES = ['draft', 'enabled', 'paused', 'completed'] as const;
export type AutomationState = (typeof AUTOMATION_STATES)[number];

/** Where a fire's delivery to the steerwright stands. */
export const AUTOMATION_DELIVERIES = ['waiting', 'retrying', 'sent', 'handled', 'cancelled'] as const;
export type AutomationDelivery = (typeof AUTOMATION_DELIVERIES)[number];
