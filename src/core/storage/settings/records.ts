/*
 * Ties each saved setting to the key of its row, the zod schema its text must pass and the value a
 * reader gets without it. Nothing here touches the database: `readSetting` parses a row with the
 * schema and falls back when that fails, while `writeSetting` stores JSON without consulting the
 * schema. The key is how saved data is found, so a renamed key leaves the old row unread and
 * starts again from the fallback.
 */
import { z } from 'zod';
import {
  DEFAULT_DECISIONS,
  decisionsSettingsSchema,
  decisionUsesSchema,
} from '../../../shared/records/decisions.ts';
import { DEFAULT_DICTATION, type Dictation, dictationSchema } from '../../../shared/records/dictation.ts';
import { firstRunRecordSchema, NEW_FIRST_RUN } from '../../../shared/records/firstRun.ts';
import { DEFAULT_LAYOUT, type Layout, layoutSchema } from '../../../shared/records/layout.ts';
import { EMPTY_MODEL_SLOTS, modelSlotsSchema } from '../../../shared/records/modelSlots.ts';
import { NO_RELEASE_TRACKING, releaseTrackingSchema } from '../../../shared/records/releaseTracking.ts';
import { DEFAULT_SHARING, sharingStateSchema } from '../../../shared/records/sharing.ts';
import { type SummaryPoint, summaryPointSchema } from '../../../shared/records/summaryPoint.ts';
import type { Setting } from './setting.ts';

/**
 * Both parts are required. As the pins use this schema too, one pin without its provider fails the
 * whole routing row, and the reader gets the fallback with no pins.
 */
const modelSchema = z.object({ provider: z.string(), id: z.string() });

/** The account that the steerwright left, and whether the way back to it is on screen. */
const movedFromSchema = z.object({
  providerId: z.string(),
  accountId: z.string(),
  class: z.enum(['signed_out', 'refused', 'no_headroom', 'client']),
  offered: z.boolean(),
  /** The model that it answered with there. */
  modelId: z.string().optional(),
});
/**
 * A record without `modelId` still reads, but a `class` outside the four fails the record as a
 * whole, which then reads as null.
 */
export type SteerwrightMovedFrom = z.infer<typeof movedFromSchema>;

/**
 * The defaults fill what a row lacks: `{}` reads as `dynamicRouting` true and two empty lists. A
 * field of the wrong type isn't filled but fails the row.
 */
const routingSchema = z.object({
  /** Older windows could switch routing off; nothing reads it any more. */
  dynamicRouting: z.boolean().default(true),
  pins: z.array(modelSchema).default([]),
  /** Pins whose model no account serves at the moment. */
  dormantPins: z.array(modelSchema).default([]),
});
export type RoutingSettings = z.infer<typeof routingSchema>;

const personalVersionSchema = z.object({ version: z.string(), since: z.number() });
export type PersonalVersion = z.infer<typeof personalVersionSchema>;

/** Whether the last launch lived long enough, and how many in a row did not. */
const launchSchema = z.object({ settled: z.boolean(), unsettled: z.int().min(0) });
/**
 * The count must be a whole number from 0 up. A row with -1 or 1.5 reads as the fallback, a
 * settled launch with a count of 0.
 */
export type LaunchRecord = z.infer<typeof launchSchema>;

/**
 * Holds schema and fallback to one type. The fallback is handed out as this very object, not a
 * copy, so a reader must not change it.
 */
function setting<T>(key: string, schema: z.ZodType<T>, fallback: T): Setting<T> {
  return { key, schema, fallback };
}

/** The rows behind the store's accessors; the look has rows of its own. */
export const SETTINGS = {
  layout: setting<Layout>('layout', layoutSchema, DEFAULT_LAYOUT),
  dictation: setting<Dictation>('dictation', dictationSchema, DEFAULT_DICTATION),
  personalResources: setting('personal-resources', z.boolean(), false),
  decisions: setting('decisions', decisionsSettingsSchema, DEFAULT_DECISIONS),
  decisionUses: setting('decision-uses', decisionUsesSchema, {}),
  steerwrightModel: setting('steerwright-model', modelSchema.nullable(), null),
  steerwrightAccount: setting('steerwright-account', z.string().nullable(), null),
  steerwrightMovedFrom: setting('steerwright-moved-from', movedFromSchema.nullable(), null),
  steerwrightSessionFile: setting('steerwright-session-file', z.string().nullable(), null),
  steerwrightClaudeSession: setting('steerwright-claude-session', z.string().nullable(), null),
  summaryPoint: setting<SummaryPoint>('summary-point', summaryPointSchema, 'automatic'),
  routing: setting<RoutingSettings>('routing', routingSchema, {
    dynamicRouting: true,
    pins: [],
    dormantPins: [],
  }),
  modelSlots: setting('model-slots', modelSlotsSchema, EMPTY_MODEL_SLOTS),
  allowancePrices: setting('allowance-prices', z.record(z.string(), z.number().positive()), {}),
  runbooks: setting('runbooks', z.record(z.string(), z.boolean()), {}),
  personalVersion: setting('personal-version', personalVersionSchema.nullable(), null),
  sharing: setting('sharing', sharingStateSchema, DEFAULT_SHARING),
  showInDock: setting('show-in-dock', z.boolean(), true),
  releaseTracking: setting('release-tracking', releaseTrackingSchema, NO_RELEASE_TRACKING),
  firstRun: setting('first-run', firstRunRecordSchema, NEW_FIRST_RUN),
  launch: setting<LaunchRecord>('launch', launchSchema, { settled: true, unsettled: 0 }),
} as const;
