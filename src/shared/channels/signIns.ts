import { z } from 'zod';
import {
  accountLabelSchema,
  accountViewSchema,
  authNoticeSchema,
  authPromptSchema,
  providerViewSchema,
  signInTypeSchema,
} from '../records/account.ts';
import {
  checkedDraftSchema,
  customApiDraftSchema,
  customApiViewSchema,
  customCertificatesSchema,
  customFileViewSchema,
  listedModelsSchema,
  preparedConnectionSchema,
} from '../records/customApi.ts';
import { signInReturnSchema } from '../records/signInReturn.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import { type PushDeclarations, type RequestDeclarations, viewsChange, viewsRead } from './declaration.ts';

/** The id under which the asking window hears of its sign-in, and can stop it. */
const signInOptions = z.strictObject({ signInId: idSchema });

export const signInRequests = {
  'amx:accounts:providers': {
    request: noArguments,
    response: z.array(providerViewSchema),
    ...viewsRead,
  },
  'amx:accounts:list': { request: noArguments, response: z.array(accountViewSchema), ...viewsRead },
  'amx:accounts:add': {
    request: z.tuple([idSchema, signInTypeSchema, signInOptions.optional()]),
    response: accountViewSchema,
    ...viewsChange,
  },
  'amx:accounts:sign-in': {
    request: z.tuple([idSchema, signInOptions.optional()]),
    response: accountViewSchema,
    ...viewsChange,
  },
  'amx:accounts:rename': {
    request: z.tuple([idSchema, accountLabelSchema]),
    response: accountViewSchema,
    ...viewsChange,
  },
  'amx:accounts:enable': {
    request: z.tuple([idSchema, z.boolean()]),
    response: accountViewSchema,
    ...viewsChange,
  },
  'amx:accounts:prefer': {
    request: z.tuple([idSchema]),
    response: accountViewSchema,
    ...viewsChange,
  },
  'amx:accounts:keep-going-on-credits': {
    request: z.tuple([idSchema, z.boolean()]),
    response: accountViewSchema,
    ...viewsChange,
  },
  /**
   * Uses one saved reset of the account. Whoever can't show the sign-in that it may need leaves the options out. The
   * steerwright hears at once whether it runs, and the captain what comes of it.
   */
  'amx:accounts:use-saved-reset': {
    request: z.tuple([idSchema, signInOptions.optional()]),
    response: z.object({ outcome: z.enum(['used', 'ran', 'sign-in']) }),
    ...viewsChange,
  },
  /**
   * Whether the app uses the account's saved resets by itself once its allowance is spent. It has to be signed in to
   * Codex for that, which only a window can show.
   */
  'amx:accounts:use-saved-resets': {
    request: z.tuple([idSchema, z.boolean(), signInOptions.optional()]),
    response: okSchema.extend({ outcome: z.enum(['ran', 'sign-in']).optional() }),
    ...viewsChange,
  },
  'amx:accounts:disconnect': {
    request: z.tuple([idSchema]),
    /** What became of this computer's own login, for an account that stands on it. */
    response: okSchema.extend({ login: z.enum(['signed-out', 'kept', 'not-signed-out']).optional() }),
    ...viewsChange,
  },
  'amx:accounts:custom:list': {
    request: noArguments,
    response: z.array(customApiViewSchema),
    ...viewsRead,
  },
  /** Reads where a connection's address leads, and sends nothing there. */
  'amx:accounts:custom:prepare': {
    request: z.tuple([customApiDraftSchema]),
    response: preparedConnectionSchema,
    ...viewsChange,
  },
  /** The models that a prepared connection's server lists. */
  'amx:accounts:custom:models': {
    request: z.tuple([idSchema]),
    response: listedModelsSchema,
    ...viewsChange,
  },
  'amx:accounts:custom:check': {
    request: z.tuple([idSchema]),
    response: checkedDraftSchema,
    ...viewsChange,
  },
  /** Saves a prepared connection; a paused one unchecked. */
  'amx:accounts:custom:save': {
    request: z.tuple([idSchema, z.boolean()]),
    response: customApiViewSchema,
    ...viewsChange,
  },
  /** Checks a saved connection's models anew, or those that are named. */
  'amx:accounts:custom:recheck': {
    request: z.tuple([idSchema, z.array(z.string().max(256)).max(512).optional()]),
    response: customApiViewSchema,
    ...viewsChange,
  },
  /** The certificates in a PEM text, for the server of an address on a private network. */
  'amx:accounts:custom:review': {
    request: z.tuple([z.string().max(2_048), z.literal('private'), z.string().max(65_536)]),
    response: customCertificatesSchema,
    ...viewsRead,
  },
  /** The file that connections are read from, with what it says. */
  'amx:accounts:custom:file': { request: noArguments, response: customFileViewSchema, ...viewsRead },
  'amx:accounts:custom:file:set': {
    request: z.tuple([z.string().min(1).max(4_096).nullable()]),
    response: customFileViewSchema,
    ...viewsChange,
  },
  /** Answers a sign-in's question; nothing in the value's place cancels the sign-in. */
  /** Where a provider led back to, on the computer that showed its page. */
  'amx:auth:return': {
    request: z.tuple([idSchema, z.string().max(16_384)]),
    response: signInReturnSchema,
    ...viewsChange,
  },
  'amx:auth:prompt-reply': {
    request: z.tuple([idSchema, z.string().nullish()]),
    response: okSchema,
    ...viewsChange,
  },
  'amx:auth:stop': { request: z.tuple([idSchema]), response: okSchema, ...viewsChange },
} as const satisfies RequestDeclarations;

export const signInPushes = {
  'amx:auth:prompt': { payload: authPromptSchema, surface: 'core' },
  'amx:auth:notice': { payload: authNoticeSchema, surface: 'core' },
} as const satisfies PushDeclarations;
