import { z } from 'zod';
import { panelPlacementSchema } from '../records/layout.ts';
import { panelButtonSchema, panelCommandSchema, panelSizeSchema } from './manifest.ts';
import { personalIdSchema } from './panelId.ts';

/** The most refused panels that are told of. */
export const PERSONAL_REFUSED_MAX = 50;

/** Why a panel's server module runs no longer. It stays stopped until the captain has it tried again. */
export const panelStopSchema = z.object({
  incidentId: z.string(),
  reason: z.enum(['unresponsive', 'exited']),
  at: z.number(),
  /** How long it had been silent; null where its process ended by itself. */
  silentMs: z.number().nullable(),
  /** Whether the end of its process was seen. */
  termination: z.enum(['pending', 'confirmed', 'unconfirmed']),
  /** The version of the module that stopped. */
  version: z.string(),
});
export type PanelStop = z.infer<typeof panelStopSchema>;

/** Something that a panel reads without being watched. */
export const panelReadSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('background'), task: z.string() }),
  z.object({ kind: z.literal('call'), place: z.string(), action: z.string() }),
  z.object({ kind: z.literal('event'), place: z.string(), event: z.string() }),
]);
export type PanelRead = z.infer<typeof panelReadSchema>;

export const panelFailingReadSchema = z.object({
  read: panelReadSchema,
  /** When it began to fail. */
  since: z.number(),
  /** How often in a row. */
  tries: z.int(),
});
export type PanelFailingRead = z.infer<typeof panelFailingReadSchema>;

/** What the captain is told about a panel beside its title. */
export const panelStatusSchema = z.object({
  stopped: panelStopSchema.optional(),
  failing: z.array(panelFailingReadSchema).optional(),
  /** Its server module is written for a panel API that this app doesn't serve. */
  paused: z.object({ api: z.int(), serves: z.array(z.int()), asked: z.boolean() }).optional(),
  /** Calls of integrations that wait for the captain, or that they declined. */
  integrationAsks: z
    .array(
      z.object({
        integration: z.string(),
        place: z.string(),
        action: z.string(),
        state: z.enum(['asking', 'declined']),
      }),
    )
    .optional(),
});
export type PanelStatus = z.infer<typeof panelStatusSchema>;

const builtSchema = z.object({ version: z.string() });

/** A panel that isn't the app's own, as windows draw it. */
export const personalExtensionViewSchema = panelStatusSchema.extend({
  id: personalIdSchema,
  /** Whether the captain had it made, or somebody else did. */
  source: z.enum(['yours', 'installed']),
  /** The runbook that it belongs to. */
  runbook: z.string().optional(),
  /** Its maker's name; null for the captain's own. */
  by: z.string().nullable(),
  title: z.string(),
  placement: panelPlacementSchema,
  order: z.number(),
  size: panelSizeSchema,
  /** It can stand on its rail: it isn't a draft, and has what it waits for. */
  present: z.boolean(),
  /** Its own code says when it stands there. */
  ownPresence: z.boolean(),
  /** It may move and pin tasks. */
  moves: z.boolean(),
  /** A crewmate works on it. */
  running: z.boolean(),
  reads: z.array(z.string()),
  sql: z.array(z.string()),
  changes: z.array(z.string()),
  /** The names of the integrations that it may use. */
  integrations: z.array(z.string()),
  /** Its page and its server module as compiled, each by the digest of its sources; null where there is none that runs. */
  panel: builtSchema.nullable(),
  server: builtSchema.nullable(),
  /** What a frame mounts. Null while it can't be drawn. */
  frame: builtSchema.nullable(),
  /** The views of its cards that were built. */
  cardViews: z.array(z.string()),
  header: z.array(panelButtonSchema),
  commands: z.array(panelCommandSchema),
  /** What is wrong with it, in words. */
  error: z.object({ stage: z.enum(['manifest', 'panel', 'server']), message: z.string() }).nullable(),
});
export type PersonalExtensionView = z.infer<typeof personalExtensionViewSchema>;

/** All panels that aren't the app's own. Each push of it takes the place of the one before. */
export const personalSnapshotSchema = z.object({
  extensions: z.array(personalExtensionViewSchema),
  /** Panels that a crewmate builds and that stand on no rail yet. */
  drafts: z.array(personalExtensionViewSchema),
  /** Panels of runbooks that aren't shown, and why. */
  refused: z
    .array(z.object({ runbook: z.string(), id: z.string(), title: z.string(), reason: z.string() }))
    .max(PERSONAL_REFUSED_MAX),
});
export type PersonalSnapshot = z.infer<typeof personalSnapshotSchema>;
