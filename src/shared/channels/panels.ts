import { z } from 'zod';
import { panelNameSchema } from '../panels/panelId.ts';
import { panelMountsSchema } from '../panels/panelMounts.ts';
import {
  personalStoreAnswerSchema,
  personalStoreChangeSchema,
  personalStoreRequestSchema,
  storeSliceSchema,
  storeValueSchema,
} from '../panels/panelStore.ts';
import { panelSettingNamesSchema, panelSettingValuesSchema } from '../panels/settingNames.ts';
import { personalSnapshotSchema } from '../panels/snapshot.ts';
import { netAnswerSchema, netRequestSchema } from '../records/netRequest.ts';
import { sqlAnswerSchema, sqlRequestSchema } from '../records/sql.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import {
  homeChange,
  hostChange,
  type PushDeclarations,
  type RequestDeclarations,
  viewsChange,
  viewsRead,
} from './declaration.ts';

/** A document to be served to a frame: markup of a card or a template, or a panel by its files. */
export const frameMountRequestSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('card'), html: z.string() }),
  z.strictObject({ kind: z.literal('template'), html: z.string() }),
  z.strictObject({
    kind: z.literal('panel'),
    source: z.string(),
    id: idSchema,
    version: z.string(),
    draft: z.boolean().optional(),
    /** One of its card views, in place of the panel itself. */
    view: panelNameSchema.optional(),
    /** It fills its frame; without this its frame is as tall as what it draws. */
    fill: z.boolean().optional(),
    /** What its manifest declares, for what it is told of its own mistakes. */
    reads: z.array(z.string()).optional(),
    sql: z.array(z.string()).optional(),
  }),
]);
export type FrameMountRequest = z.infer<typeof frameMountRequestSchema>;

/** One version of a panel that isn't the app's own. */
export const panelFilesRequestSchema = z.strictObject({
  source: z.string(),
  id: idSchema,
  version: z.string(),
  draft: z.boolean().optional(),
});
export type PanelFilesRequest = z.infer<typeof panelFilesRequestSchema>;

/** Files by their paths, as base64, with the version of the app that they belong to. */
export const panelFilesSchema = z.object({
  builtFor: z.string(),
  files: z.array(z.object({ path: z.string(), data: z.string() })),
});
export type PanelFiles = z.infer<typeof panelFilesSchema>;

const panelInvokeSchema = z.strictObject({
  ...storeSliceSchema.shape,
  action: z.string(),
  input: storeValueSchema.optional(),
});

const panelInvokeAnswerSchema = z.discriminatedUnion('ok', [
  z.object({ ok: z.literal(true), result: storeValueSchema }),
  z.object({ ok: z.literal(false), error: z.string() }),
]);
export type PanelInvokeAnswer = z.infer<typeof panelInvokeAnswerSchema>;

const panelIntegrationLookSchema = z.strictObject({ ...storeSliceSchema.shape, integration: idSchema });
export type PanelIntegrationLook = z.infer<typeof panelIntegrationLookSchema>;
const panelIntegrationCallSchema = panelIntegrationLookSchema.extend({
  action: z.string(),
  input: storeValueSchema.optional(),
});
export type PanelIntegrationCall = z.infer<typeof panelIntegrationCallSchema>;
const panelIntegrationAnswerSchema = z.union([
  z.object({ text: z.string() }),
  z.object({ refused: z.string() }),
]);
export type PanelIntegrationAnswer = z.infer<typeof panelIntegrationAnswerSchema>;

const panelChangeAnswerSchema = z.discriminatedUnion('ok', [
  z.object({ ok: z.literal(true) }),
  z.object({ ok: z.literal(false), text: z.string() }),
]);
export type PanelChangeAnswer = z.infer<typeof panelChangeAnswerSchema>;

export const frameMountSchema = z.object({
  mountId: z.string(),
  url: z.string().regex(/^app-frame:\/\//),
});
export type FrameMount = z.infer<typeof frameMountSchema>;

export const panelRequests = {
  'amx:frames:mount': {
    request: z.tuple([frameMountRequestSchema]),
    response: frameMountSchema,
    ...hostChange,
  },
  /** A panel's or a card's own query; the views are those that it was granted. */
  'amx:plugins:sql': { request: z.tuple([sqlRequestSchema]), response: sqlAnswerSchema, ...viewsRead },
  /** What a panel is told of the app's settings that it names. */
  'amx:plugins:settings:current': {
    request: z.tuple([panelSettingNamesSchema]),
    response: panelSettingValuesSchema,
    ...viewsRead,
  },
  /** A panel's own store. */
  'amx:plugins:db': {
    request: z.tuple([personalStoreRequestSchema]),
    response: personalStoreAnswerSchema,
    ...viewsChange,
  },
  /** What a panel's page would fetch from outside. It is always refused: panels reach services through integrations. */
  'amx:plugins:fetch': {
    request: z.tuple([
      z.strictObject({ pluginId: z.string(), alias: z.string(), request: netRequestSchema }),
    ]),
    response: netAnswerSchema,
    ...viewsRead,
  },
  /** Every panel that isn't the app's own. */
  'amx:plugins:list': { request: noArguments, response: personalSnapshotSchema, ...viewsRead },
  /** The compiled page of one version of a panel; null where there is none, and for a draft that a view asks for. */
  'amx:plugins:files': {
    request: z.tuple([panelFilesRequestSchema]),
    response: panelFilesSchema.nullable(),
    ...viewsRead,
  },
  /** Runs an action of a panel's server module. */
  'amx:plugins:invoke': {
    request: z.tuple([panelInvokeSchema]),
    response: panelInvokeAnswerSchema,
    ...viewsChange,
  },
  /** Runs an action of an integration that the panel's manifest names. */
  'amx:plugins:integration-call': {
    request: z.tuple([panelIntegrationCallSchema]),
    response: panelIntegrationAnswerSchema,
    ...viewsChange,
  },
  /** What the panel may do with it. */
  'amx:plugins:integration-show': {
    request: z.tuple([panelIntegrationLookSchema]),
    response: storeValueSchema,
    ...viewsRead,
  },
  /** Lets a panel ask once more for a call that the captain put off or declined. */
  'amx:plugins:ask-again': {
    request: z.tuple([idSchema, idSchema, idSchema]),
    response: z.object({ asked: z.boolean() }),
    ...viewsChange,
  },
  /** Takes away a panel that isn't the app's own, with all that it kept. */
  'amx:plugins:remove': {
    request: z.tuple([idSchema]),
    response: z.object({ removed: z.literal(true), committed: z.boolean() }),
    ...viewsChange,
  },
  /** Lets a panel run again that was stopped. */
  'amx:plugins:retry': {
    request: z.tuple([idSchema]),
    response: z.object({ retried: z.boolean() }),
    ...viewsChange,
  },
  /** A change that the captain pressed in a panel: a line of the action catalog by its name, with that line's value. */
  'amx:plugins:settings:change': {
    request: z.tuple([z.strictObject({ extensionId: idSchema, name: z.string(), value: z.unknown() })]),
    response: panelChangeAnswerSchema,
    ...viewsChange,
  },
  /** The captain asks the steerwright to see to a panel: to bring it up to date, or to find out why its reads fail. */
  'amx:plugins:ask': {
    request: z.tuple([idSchema, z.enum(['update', 'failing'])]),
    response: okSchema,
    ...viewsChange,
  },
  /** What a window made of the panels, told after every change; it is what their builders hear. */
  'amx:plugins:mounts': { request: z.tuple([panelMountsSchema]), response: okSchema, ...homeChange },
  'amx:frames:unmount': { request: z.tuple([idSchema]), response: okSchema, ...hostChange },
} as const satisfies RequestDeclarations;

export const panelPushes = {
  /** All of them anew, after any change. */
  'amx:plugins:list': { payload: personalSnapshotSchema, surface: 'core' },
  'amx:plugins:db': { payload: personalStoreChangeSchema, surface: 'core' },
} as const satisfies PushDeclarations;
