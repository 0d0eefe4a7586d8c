import { z } from 'zod';
import { zwUsageSchema } from './usage.ts';
import { workPostureSchema } from './workPosture.ts';

/** The id that the steerwright's own session carries where a task's events carry the task's id. */
export const STEERWRIGHT_OWNER = 'steerwright';

/** Why an account was cut off. */
export const CUT_OFF_CLASSES = ['signed_out', 'refused', 'no_headroom'] as const;
export const cutOffSchema = z.object({
  class: z.enum(CUT_OFF_CLASSES),
  /** When a spent allowance comes back, in milliseconds. */
  resetsAt: z.number().optional(),
  /** When the account side recorded it. */
  at: z.number().optional(),
});
export type CutOffClass = (typeof CUT_OFF_CLASSES)[number];
export type CutOff = z.infer<typeof cutOffSchema>;

/** Lines with one run id are one run of steps; a withdrawn run takes its line back out of Activity. */
export const feedRunSchema = z.object({ id: z.string(), withdrawn: z.literal(true).optional() });
export type FeedRun = z.infer<typeof feedRunSchema>;

const taskId = z.string();
const call = { taskId, callId: z.string(), toolName: z.string() };
const actor = {
  actor: z.enum(['captain', 'steerwright']).optional(),
  /** The panel that the captain's click came from. */
  panel: z.string().optional(),
};
const device = { deviceId: z.string(), name: z.string(), kind: z.enum(['view', 'work', 'mac']) };

/** What a turn of an agent's tells as it runs. */
export const turnEventSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('assistant_delta'), taskId, text: z.string() }),
  z.object({ type: z.literal('thinking_delta'), taskId, text: z.string() }),
  z.object({ type: z.literal('tool_start'), ...call }),
  z.object({ type: z.literal('tool_end'), ...call, isError: z.boolean(), usage: zwUsageSchema.optional() }),
  z.object({ type: z.literal('turn_end'), taskId, usage: zwUsageSchema.optional() }),
  z.object({
    type: z.literal('turn_failed'),
    taskId,
    error: z.string().min(1),
    cutOff: cutOffSchema.optional(),
    contextOverflow: z.literal(true).optional(),
    outputCapped: z.literal(true).optional(),
  }),
]);

/**
 * Everything a window, a paired device or a panel hears about as it happens. Both agent runtimes and every
 * service of the core speak it. Records are open: a reader ignores fields and kinds it does not know.
 */
export const zwEventSchema = z.discriminatedUnion('type', [
  ...turnEventSchema.options,
  /** The fields of the task's board row travel beside the ones named here. */
  z.looseObject({
    type: z.literal('task_changed'),
    taskId,
    seq: z.number().optional(),
    workPosture: workPostureSchema.optional(),
    executionDeviceId: z.string().nullable().optional(),
    /** A script does the work: nobody is out on the task itself. */
    program: z.literal(true).optional(),
  }),
  z.object({
    type: z.literal('task_started'),
    taskId,
    title: z.string(),
    machineId: z.string(),
    crewmate: z.string(),
  }),
  z.object({ type: z.literal('task_finished'), taskId, status: z.string(), title: z.string() }),
  /** A line added to a task's timeline; its kind's own fields travel in `data`. */
  z.object({
    type: z.literal('task_event'),
    taskId,
    kind: z.string(),
    text: z.string().optional(),
    actor: z.string().optional(),
    at: z.number().optional(),
    data: z.unknown().optional(),
    /** Activity shows it too. */
    feed: z.literal(true).optional(),
    /** The change reached the crewmate that works on the task. */
    reached: z.literal(true).optional(),
  }),
  z.object({ type: z.literal('task_report'), taskId, text: z.string() }),
  z.object({ type: z.literal('task_record_shown'), taskId }),
  z.object({ type: z.literal('settings_shown'), section: z.string(), item: z.string().optional() }),
  z.object({ type: z.literal('open_card_shown'), cardId: z.string() }),
  z.object({ type: z.literal('past_card_shown'), cardId: z.string() }),
  z.object({ type: z.literal('crew_counts'), working: z.number(), idle: z.number(), queued: z.number() }),
  z.object({
    type: z.literal('user_turn'),
    text: z.string(),
    askId: z.string().optional(),
    sentAt: z.number().optional(),
    /** The captain's own command sent the words, not the window. */
    through: z.literal('command').optional(),
  }),
  z.object({
    type: z.literal('steerwright_reply'),
    text: z.string(),
    askId: z.string().optional(),
    problem: z.boolean().optional(),
  }),
  z.object({ type: z.literal('steerwright_note'), text: z.string(), taskId: taskId.optional() }),
  z.object({ type: z.literal('steerwright_state'), busy: z.boolean(), folding: z.boolean().optional() }),
  z.object({ type: z.literal('steerwright_emote'), emote: z.string(), text: z.string().optional() }),
  z.object({
    type: z.literal('device_joined'),
    ...device,
    user: z.string().optional(),
    onThisMac: z.boolean().optional(),
    found: z.boolean().optional(),
    again: z.boolean().optional(),
    reachedOn: z.string().optional(),
  }),
  z.object({ type: z.literal('device_left'), ...device }),
  z.looseObject({
    type: z.literal('device_setup'),
    text: z.string().optional(),
    run: feedRunSchema.optional(),
  }),
  z.looseObject({
    type: z.literal('device_update'),
    text: z.string().optional(),
    run: feedRunSchema.optional(),
  }),
  z.object({
    type: z.literal('device_signed_out'),
    deviceId: z.string(),
    who: z.string(),
    provider: z.string(),
    login: z.enum(['signed-out', 'kept', 'not-signed-out']).optional(),
  }),
  z.object({ type: z.literal('personalized'), text: z.string(), ...actor, run: feedRunSchema.optional() }),
  z.object({
    type: z.literal('repo_configured'),
    repoId: z.string(),
    name: z.string(),
    delivery: z.string(),
    autonomy: z.boolean(),
    rigor: z.string(),
  }),
  z.object({
    type: z.literal('repo_setup'),
    repoId: z.string(),
    name: z.string(),
    path: z.string(),
    kind: z.string(),
    ...actor,
  }),
]);
export type ZwEvent = z.infer<typeof zwEventSchema>;
export type ZwEventOf<Type extends ZwEvent['type']> = Extract<ZwEvent, { type: Type }>;

/** The runtime's own housekeeping, reported as tool calls so that its time and spend show. */
export const PROGRESS_TOOLS = ['compact_context'] as const;

export function isProgressTool(toolName: string): boolean {
  return (PROGRESS_TOOLS as readonly string[]).includes(toolName);
}
