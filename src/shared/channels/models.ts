import { z } from 'zod';
import { crewSpeedSchema, modelPinsSchema, reasoningLevelSchema } from '../records/crewChoices.ts';
import { modelSlotsViewSchema, slotSchema } from '../records/modelSlotsView.ts';
import { quotaSnapshotViewSchema } from '../records/quota.ts';
import {
  localOrchestratorSettingSchema,
  servedModelSchema,
  steerwrightSeatSchema,
} from '../records/steerwrightSeat.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import { type PushDeclarations, type RequestDeclarations, viewsChange, viewsRead } from './declaration.ts';

/** A model by its key: its provider, a slash and its own id. */
const modelKey = z.string().regex(/^[^/]+\/./);

export const modelRequests = {
  'amx:models:slots:get': { request: noArguments, response: modelSlotsViewSchema, ...viewsRead },
  'amx:models:slots:set': {
    request: z.tuple([modelKey, slotSchema, z.boolean()]),
    response: modelSlotsViewSchema,
    ...viewsChange,
  },
  /** Every model stands again at the levels that it started out in. */
  'amx:models:slots:reset': { request: noArguments, response: modelSlotsViewSchema, ...viewsChange },
  /** How hard a model thinks on work of a level; null follows the level. */
  'amx:models:reasoning:set': {
    request: z.tuple([modelKey, slotSchema, reasoningLevelSchema.nullable()]),
    response: modelSlotsViewSchema,
    ...viewsChange,
  },
  /** How fast a model works on tasks of a level. */
  'amx:models:speed:set': {
    request: z.tuple([modelKey, slotSchema, crewSpeedSchema]),
    response: modelSlotsViewSchema,
    ...viewsChange,
  },
  'amx:models:pins:get': { request: noArguments, response: modelPinsSchema, ...viewsRead },
  'amx:models:pins:set': {
    request: z.tuple([modelPinsSchema.strict()]),
    response: modelPinsSchema,
    ...viewsChange,
  },
  'amx:settings:steerwright-seat:get': {
    request: noArguments,
    response: steerwrightSeatSchema,
    ...viewsRead,
  },
  'amx:settings:steerwright-model:set': {
    request: z.tuple([servedModelSchema.strict().nullable()]),
    response: steerwrightSeatSchema,
    ...viewsChange,
  },
  'amx:settings:steerwright-account:set': {
    request: z.tuple([idSchema]),
    response: steerwrightSeatSchema,
    ...viewsChange,
  },
  /** Nothing where this build offers no local seat. */
  'amx:settings:local-orchestrator:get': {
    request: noArguments,
    response: localOrchestratorSettingSchema.nullable(),
    ...viewsRead,
  },
  'amx:settings:local-orchestrator:set': {
    request: z.tuple([localOrchestratorSettingSchema.strict()]),
    response: localOrchestratorSettingSchema,
    ...viewsChange,
  },
  /** The latest allowance reading; nothing before the first. */
  'amx:quota:snapshot': {
    request: noArguments,
    response: quotaSnapshotViewSchema.nullable(),
    ...viewsRead,
  },
  'amx:quota:refresh': { request: noArguments, response: quotaSnapshotViewSchema, ...viewsChange },
} as const satisfies RequestDeclarations;

export const modelPushes = {
  /** The models, their levels or the accounts' lists changed: read them again. */
  'amx:models:changed': { payload: okSchema, surface: 'core' },
  'amx:quota': { payload: quotaSnapshotViewSchema, surface: 'core' },
} as const satisfies PushDeclarations;
