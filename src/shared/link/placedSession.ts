import { z } from 'zod';
import { reasoningLevelSchema } from '../records/crewChoices.ts';
import { cutOffSchema, turnEventSchema } from '../records/event.ts';
import { saidCrewmateSchema } from '../records/saidCrewmate.ts';
import { servedModelSchema } from '../records/steerwrightSeat.ts';
import { placedFileNameSchema, workingCopyBaseSchema } from './placedWork.ts';

/** A project as another computer clones it. No sign-in stands in an address. */
export const placedProjectSchema = z.strictObject({
  origin: z.string().min(1).max(4096),
  /** The fork to which the task pushes, on the project's own host. */
  pushOrigin: z.string().min(1).max(4096).optional(),
});
export type PlacedProject = Readonly<z.infer<typeof placedProjectSchema>>;

/** What a crewmate's conversation is opened with on another computer, which adds the account, the folders and the commands. */
export const placedSpecSchema = z.strictObject({
  ...saidCrewmateSchema.shape,
  /** Only finds the conversation that is held there, on whatever model it runs, and opens nothing. */
  reattach: z.literal(true).optional(),
  /** Leaves the conversation that the task had there, and begins another. Without it the old one goes on. */
  anew: z.literal(true).optional(),
  /** What the app's tools take beside their usual fields; as the home's callbacks for the task say. */
  takesFiles: z.literal(true).optional(),
  keepsValidation: z.literal(true).optional(),
  contributionNotes: z.boolean().optional(),
  /** None for work without a project. */
  project: placedProjectSchema.nullable(),
  /** The task's branch, by the name that the home chose among its own. */
  branch: z.string().min(1).max(255),
  /** Where the working copy begins, if not at the newest commit of the project's default branch. */
  base: workingCopyBaseSchema.optional(),
});
export type PlacedSpec = Readonly<z.infer<typeof placedSpecSchema>>;

/** A conversation as it is now. */
export const placedStateSchema = z.object({
  /** The home names files by it. */
  sessionId: z.string().regex(/^[\w-][\w.-]{0,199}$/),
  /** The file of its record, by its name in the task's `sessions` folder; absent until there is one. */
  record: placedFileNameSchema.optional(),
  model: servedModelSchema.optional(),
  /** The model in words. */
  label: z.string().optional(),
  thinking: reasoningLevelSchema.optional(),
  /** A turn runs, or the client goes on by itself. */
  streaming: z.boolean(),
});
export type PlacedState = Readonly<z.infer<typeof placedStateSchema>>;

const turn = z.int().positive();
const backgroundJob = z.object({ id: z.string(), command: z.string() });

/**
 * Whatever a conversation tells its owner, as a session of the home's own does. The task is the one that the record was sent for,
 * whatever an event says of it.
 */
export const placedEventSchema = z.discriminatedUnion('type', [
  ...turnEventSchema.options,
  z.object({ type: z.literal('request_started') }),
  z.object({ type: z.literal('turn_closed'), text: z.string().optional() }),
  z.object({ type: z.literal('context_compacted'), turn: z.enum(['goes-on', 'unknown']).optional() }),
  /** What runs in the background there, whether the app's jobs or the client's own. */
  z.object({
    type: z.literal('background_work_changed'),
    count: z.int().nonnegative().optional(),
    tasks: z.array(z.object({ id: z.string(), description: z.string() })).optional(),
    job: backgroundJob.optional(),
  }),
  z.object({ type: z.literal('continuation_started') }),
  z.object({
    type: z.literal('continuation_ended'),
    error: z.string().optional(),
    cutOff: cutOffSchema.optional(),
  }),
  z.object({
    type: z.literal('model_served'),
    model: z.string(),
    fallback: z.object({ from: z.string(), category: z.string() }).optional(),
  }),
  z.object({
    type: z.literal('tool_observation'),
    kind: z.literal('completed'),
    callId: z.string(),
    toolName: z.string(),
    operation: z.string(),
    result: z.string(),
    failed: z.boolean().optional(),
  }),
  /** The first event of a prompt's turn; the order names the prompt. */
  z.object({ type: z.literal('turn_started'), turn, orderId: z.string() }),
  /**
   * The last event of it: the prompt has settled there. `cut` means that the run there ended in the middle, and nobody knows what the
   * model still did; `failed` that the prompt was rejected, with its words; `not-started` that nothing of it reached the model.
   */
  z.object({
    type: z.literal('turn_ended'),
    turn,
    orderId: z.string(),
    outcome: z.enum(['done', 'failed', 'not-started', 'cut']),
    error: z.string().optional(),
    /** The steers that it didn't take in, in their order. */
    unread: z.array(z.object({ orderId: z.string(), text: z.string() })).optional(),
    /** After a cut nothing is held. */
    state: placedStateSchema.optional(),
  }),
]);
export type PlacedEvent = Readonly<z.infer<typeof placedEventSchema>>;

/** One event of a task's conversation. They count from 1, without a gap, for as long as the task lives on that computer. */
export const placedEventRecordSchema = z.object({ seq: z.int().positive(), event: placedEventSchema });
export type PlacedEventRecord = Readonly<z.infer<typeof placedEventRecordSchema>>;

/** What a task holds there. */
export const placedRosterTaskSchema = z.object({
  task: z.string(),
  /** A conversation is held. After a restart there none is, until the home opens it again. */
  open: z.boolean(),
  /** For good, by the home's own order. */
  closed: z.boolean(),
  /** The number of the last event. */
  seq: z.int().nonnegative(),
  running: z.object({ turn, orderId: z.string() }).optional(),
  state: placedStateSchema.optional(),
});
export type PlacedRosterTask = Readonly<z.infer<typeof placedRosterTaskSchema>>;

/** A turn's picture. */
export const placedPictureSchema = z.strictObject({ mimeType: z.string().max(128), data: z.string() });
