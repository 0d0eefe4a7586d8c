/*
 * Declares the requests that send into the conversation and read it back, each pairing a schema
 * for its arguments with one for its answer. What only reads spreads `viewsRead`; sending and
 * taking back spread `viewsChange`. `satisfies` checks the table's shape, while `as const` keeps
 * the exact channel names in its type.
 */
import { z } from 'zod';
import {
  CONVERSATION_PAGE_MAX,
  captainTurnSchema,
  conversationPageSchema,
  converseTextSchema,
  lastTurnSchema,
  takeBackResultSchema,
} from '../records/conversation.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import { type RequestDeclarations, viewsChange, viewsRead } from './declaration.ts';

/**
 * Thread pages need a whole `limit` from 1 to CONVERSATION_PAGE_MAX, and an unknown field beside
 * it is refused.
 */
export const talkRequests = {
  'amx:converse': {
    request: z.tuple([z.union([converseTextSchema, captainTurnSchema])]),
    response: okSchema,
    ...viewsChange,
  },
  'amx:conversation:state': {
    request: noArguments,
    response: z.object({ busy: z.boolean(), folding: z.boolean().optional() }),
    ...viewsRead,
  },
  'amx:conversation:last-turn': {
    request: noArguments,
    response: lastTurnSchema.nullable(),
    ...viewsRead,
  },
  /** The newest rounds, or those before the round that is named. */
  'amx:conversation:thread': {
    request: z.tuple([
      z.strictObject({ limit: z.int().min(1).max(CONVERSATION_PAGE_MAX), before: idSchema.optional() }),
    ]),
    response: conversationPageSchema,
    ...viewsRead,
  },
  'amx:conversation:take-back': {
    request: z.tuple([idSchema]),
    response: takeBackResultSchema,
    ...viewsChange,
  },
} as const satisfies RequestDeclarations;
