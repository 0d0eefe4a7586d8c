import { z } from 'zod';
import { modelSlotsViewSchema, slotSchema } from '../records/modelSlotsView.ts';
import { quotaSnapshotViewSchema } from '../records/quota.ts';
import {
  localOrchestratorSettingSchema,
  servedModelSchema,
  steerwrightSeatSchema,
} from '../records/steerwrightSeat.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import { type PushDeclarations, type RequestDeclarations, viewsChange, viewsRead } from './declaration.ts';

export const modelRequests = {
  'amx:models:slots:get': { request: noArguments, response: modelSlotsViewSchema, ...viewsRead },
  /** A model by its key: its provider, a slash and its own id. */
  'amx:models:slots:set': {
    request: z.tuple([z.string().regex(/^[^/]+\/./), slotSchema, z.boolean()]),
    response: modelSlotsViewSchema,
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
