import { z } from 'zod';
import {
  accountLabelSchema,
  accountViewSchema,
  authNoticeSchema,
  authPromptSchema,
  providerViewSchema,
  signInTypeSchema,
} from '../records/account.ts';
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
  'amx:accounts:disconnect': {
    request: z.tuple([idSchema]),
    /** What became of this computer's own login, for an account that stands on it. */
    response: okSchema.extend({ login: z.enum(['signed-out', 'kept', 'not-signed-out']).optional() }),
    ...viewsChange,
  },
  /** Answers a sign-in's question; nothing in the value's place cancels the sign-in. */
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
