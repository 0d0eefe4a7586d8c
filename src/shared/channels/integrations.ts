import { z } from 'zod';
import { limitedText } from '../common/limitedText.ts';
import { deletedWordsSchema } from '../integrations/deletedWords.ts';
import { integrationKindSchema, integrationsViewSchema } from '../integrations/integrationsView.ts';
import { NOTICE_ACCEPTED } from '../integrations/notice.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import { type PushDeclarations, type RequestDeclarations, viewsChange, viewsRead } from './declaration.ts';

/** Such a file has a few hundred characters. */
const CLIENT_FILE_MAX_CHARS = 16_384;

/** An MCP server: a program of this computer with its arguments, or an address. */
export const addedServerSchema = z.strictObject({
  name: limitedText('name', 64).min(1),
  runs: limitedText('runs', 2_048).min(1),
});
export type AddedServer = z.infer<typeof addedServerSchema>;

export const integrationPatchSchema = z.strictObject({
  /** `null` for the row's own. */
  name: z.string().max(64).nullable().optional(),
  paused: z.boolean().optional(),
  /** By the names of actions: whether each is on. */
  actions: z.record(z.string(), z.boolean()).optional(),
});
export type IntegrationPatch = z.infer<typeof integrationPatchSchema>;

export const integrationRequests = {
  'amx:integrations:view': { request: noArguments, response: integrationsViewSchema, ...viewsRead },
  /** Only what is added with `signIn` may open the captain's browser. */
  'amx:integrations:add': {
    request: z.tuple([addedServerSchema, z.strictObject({ signIn: z.boolean() }).optional()]),
    response: integrationsViewSchema,
    ...viewsChange,
  },
  'amx:integrations:configure': {
    request: z.tuple([idSchema, integrationPatchSchema]),
    response: integrationsViewSchema,
    ...viewsChange,
  },
  /** Whether an action runs without the captain's click. */
  'amx:integrations:rule': {
    request: z.tuple([idSchema, z.string(), z.boolean()]),
    response: integrationsViewSchema,
    ...viewsChange,
  },
  /** Asks the services of a kind how they are. */
  'amx:integrations:check': {
    request: z.tuple([integrationKindSchema]),
    response: integrationsViewSchema,
    ...viewsChange,
  },
  /** Signs in to one more service of a kind, or by a row's id to that one anew. */
  'amx:integrations:sign-in': {
    request: z.tuple([idSchema, z.literal(NOTICE_ACCEPTED).optional()]),
    response: integrationsViewSchema,
    ...viewsChange,
  },
  /** Keeps the captain's own application for a service: the text of the file that describes it. */
  'amx:integrations:keep-client': {
    request: z.tuple([integrationKindSchema, z.string().max(CLIENT_FILE_MAX_CHARS)]),
    response: integrationsViewSchema,
    ...viewsChange,
  },
  'amx:integrations:cancel-sign-in': { request: noArguments, response: okSchema, ...viewsChange },
  /** Opens the page of the sign-in that waits once more. */
  'amx:integrations:open-sign-in-page': { request: noArguments, response: okSchema, ...viewsChange },
  'amx:integrations:remove': {
    request: z.tuple([idSchema]),
    response: integrationsViewSchema,
    ...viewsChange,
  },
  /**
   * Deletes what came from outside and may be kept for some days only: from saved conversations, from what panels keep, and the files.
   * Where somebody is at work it follows by itself.
   */
  'amx:integrations:delete-outside': { request: noArguments, response: deletedWordsSchema, ...viewsChange },
} as const satisfies RequestDeclarations;

export const integrationPushes = {
  'amx:integrations': { payload: integrationsViewSchema, surface: 'core' },
} as const satisfies PushDeclarations;
