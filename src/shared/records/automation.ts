import { z } from 'zod';

/** The one rule that the heartbeat wake brings. Rules that are made get eight random characters, never this. */
export const HEARTBEAT_RULE_ID = 'heartbeat';
/** By this name a runbook asks for that rule. */
export const HEARTBEAT_WAKE = 'heartbeat';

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

/** A rule fires no more often than this. */
export const SHORTEST_INTERVAL_MINUTES = 15;
/** How long a page of notes can be. */
export const RULE_NOTES_MAX_CHARS = 8_000;

/** A draft waits for the captain's review; a rule for one moment is completed once it fired. */
export const AUTOMATION_STATES = ['draft', 'enabled', 'paused', 'completed'] as const;
export type AutomationState = (typeof AUTOMATION_STATES)[number];

/** Where a fire's delivery to the steerwright stands. */
export const AUTOMATION_DELIVERIES = ['waiting', 'retrying', 'sent', 'handled', 'cancelled'] as const;
export type AutomationDelivery = (typeof AUTOMATION_DELIVERIES)[number];

/** Looking for a rule's events fails since then, with the newest answer. */
export const automationFailingSchema = z.object({ since: z.number(), reason: z.string() });
export type AutomationFailing = z.infer<typeof automationFailingSchema>;

/** A rule as lists show it. */
export const automationRuleSchema = z.object({
  id: z.string(),
  name: z.string().optional(),
  state: z.enum(AUTOMATION_STATES),
  spec: automationSpecSchema,
  /** What an event rule waits for, in words; none for an event that nothing connected tells now. */
  when: z.string().optional(),
  prompt: z.string(),
  projectId: z.string().optional(),
  captainRequested: z.boolean(),
  revision: z.int(),
  nextFire: z.number().optional(),
  lastFired: z.number().optional(),
  failing: automationFailingSchema.optional(),
  /** A runbook brings it: it can be paused, and goes with the runbook. */
  brought: z.boolean().optional(),
  /** The key of the task whose hold it ends. */
  holds: z.string().optional(),
});
export type AutomationRule = z.infer<typeof automationRuleSchema>;

/** An event that rules can listen to now. */
export const automationEventSchema = z.object({
  integration: z.string(),
  integrationName: z.string(),
  event: z.string(),
  label: z.string(),
  /** How often it is looked at, in minutes. */
  every: z.int(),
  /** What can narrow it, the required ones first. */
  filters: z.array(
    z.object({
      id: z.string(),
      label: z.string(),
      required: z.boolean(),
      /** What counts where it is left out. */
      defaultValue: z.string().optional(),
    }),
  ),
});
export type AutomationEvent = z.infer<typeof automationEventSchema>;

/** The rules; where they can't be read, those that were read last, and why. */
export const automationListSchema = z.object({
  state: z.enum(['ready', 'unavailable']),
  reason: z.string().optional(),
  rules: z.array(automationRuleSchema),
  events: z.array(automationEventSchema),
});
export type AutomationList = z.infer<typeof automationListSchema>;

/** A rule to make, or with an id one to change. */
export const automationSaveSchema = z.strictObject({
  id: z.string().min(1).optional(),
  name: z.string().max(120),
  spec: automationSpecSchema,
  prompt: z.string().max(20_000),
  /** Null takes the project off. */
  projectId: z.string().min(1).nullish(),
  enable: z.boolean().optional(),
  /** Points an event rule at its integration as it is connected now. */
  reconnect: z.boolean().optional(),
});
export type AutomationSave = z.infer<typeof automationSaveSchema>;

/** One fire of a rule, as its history tells it. */
export const automationRunSchema = z.object({
  id: z.int(),
  /** None for a fire on events. */
  plannedAt: z.number().nullable(),
  firedAt: z.number(),
  /** When the turn ended that read it. */
  settledAt: z.number().nullable(),
  timeZone: z.string().optional(),
  missed: z.int(),
  catchUp: z.boolean(),
  /** How many events it carries; absent for a schedule. */
  events: z.int().optional(),
  /** How many the rule's condition passed over. */
  screened: z.int(),
  delivery: z.enum(AUTOMATION_DELIVERIES),
  cancelReason: z.string().optional(),
  cards: z.array(z.object({ id: z.string(), title: z.string(), open: z.boolean() })),
});
export type AutomationRun = z.infer<typeof automationRunSchema>;

/** One version of the page that a run of a rule leaves for the next. */
export const automationNotesSchema = z.object({
  version: z.int(),
  /** Empty where the page was cleared. */
  text: z.string(),
  /** "captain", or the key of the task that a run started. */
  author: z.string(),
  at: z.number(),
});
export type AutomationNotes = z.infer<typeof automationNotesSchema>;
