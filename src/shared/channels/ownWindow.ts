/*
 * Declares the messages by which the core asks something of a window and hears back, with a zod
 * schema for what each one carries. A question goes out as a push, and its answer comes back as a
 * separate request that leads with an id. The own window's requests spread homeChange, while the
 * answer that views may give spreads viewsChange.
 */
import { z } from 'zod';
import { ownWindowAnswerSchema, ownWindowAskedSchema } from '../records/ownWindow.ts';
import { windowAnswerSchema, windowAskedSchema } from '../records/windowAsk.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import { homeChange, type PushDeclarations, type RequestDeclarations, viewsChange } from './declaration.ts';

/** Answered only for this computer's own window, which the core knows by the handle that comes with them. */
export const ownWindowRequests = {
  'amx:own-window:here': { request: noArguments, response: okSchema, ...homeChange },
  'amx:own-window:focused': { request: z.tuple([z.boolean()]), response: okSchema, ...homeChange },
  'amx:own-window:answer': {
    request: z.tuple([idSchema, ownWindowAnswerSchema]),
    response: okSchema,
    ...homeChange,
  },
  /** A view's answer to "amx:window:ask". */
  'amx:window:answer': {
    request: z.tuple([idSchema, windowAnswerSchema]),
    response: okSchema,
    ...viewsChange,
  },
} as const satisfies RequestDeclarations;

/**
 * A push declares a payload but no response, so either ask is answered only through its request
 * above; the dock push has no such counterpart.
 */
export const ownWindowPushes = {
  'amx:own-window:ask': { payload: ownWindowAskedSchema, surface: 'core' },
  'amx:window:ask': { payload: windowAskedSchema, surface: 'core' },
  'amx:presence:dock': { payload: z.object({ showInDock: z.boolean() }), surface: 'core' },
} as const satisfies PushDeclarations;
