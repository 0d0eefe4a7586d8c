import { z } from 'zod';
import {
  savedSignInSchema,
  TASK_BROWSER_ASK_ANSWERS,
  taskBrowserFactSchema,
  taskBrowserFrameSchema,
  taskBrowserHandleSchema,
  taskBrowserInputSchema,
  taskBrowserSizeSchema,
} from '../browser/taskBrowser.ts';
import { CARD_REPLY_MAX_CHARS } from '../cards/limits.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import { type PushDeclarations, type RequestDeclarations, viewsChange, viewsRead } from './declaration.ts';

const oneTask = z.tuple([idSchema]);
const site = z.string().min(1).max(260);
const privateSites = z.object({ sites: z.array(z.string()) });

/** What became of something that the captain did with a task's browser; `text` is a whole sentence for them. */
const outcomeSchema = z.union([
  z.object({ ok: z.literal(true), warning: z.string().optional() }),
  z.object({ ok: z.literal(false), text: z.string() }),
]);
export type TaskBrowserOutcome = z.infer<typeof outcomeSchema>;

const returnOptionsSchema = z.strictObject({
  /** The captain's words for the crewmate. */
  words: z.string().max(CARD_REPLY_MAX_CHARS).optional(),
  /** The site whose sign-in later tasks may use, and whether they do so without asking. */
  keep: z.strictObject({ site, automatic: z.boolean() }).optional(),
});
export type TaskBrowserReturn = z.infer<typeof returnOptionsSchema>;

export const browserRequests = {
  /** Shows the window what the task's page looks like, until it is unwatched or the window goes. */
  'amx:browser:watch': { request: oneTask, response: z.object({ watching: z.boolean() }), ...viewsRead },
  'amx:browser:unwatch': { request: oneTask, response: okSchema, ...viewsRead },
  /** What the captain points at, as the task's crewmate may see it; without a picture where that is all of the page. */
  'amx:browser:still': {
    request: oneTask,
    response: z.union([
      z.object({ ok: z.literal(true), png: z.string().optional() }),
      z.object({ ok: z.literal(false), text: z.string() }),
    ]),
    ...viewsRead,
  },
  'amx:browser:size': {
    request: z.tuple([idSchema, taskBrowserSizeSchema]),
    response: outcomeSchema,
    ...viewsChange,
  },
  'amx:browser:take': {
    request: z.tuple([idSchema, taskBrowserHandleSchema]),
    response: outcomeSchema,
    ...viewsChange,
  },
  'amx:browser:return': {
    request: z.tuple([idSchema, taskBrowserHandleSchema, returnOptionsSchema]),
    response: outcomeSchema,
    ...viewsChange,
  },
  'amx:browser:input': {
    request: z.tuple([idSchema, taskBrowserHandleSchema, z.array(taskBrowserInputSchema).min(1).max(200)]),
    response: outcomeSchema,
    ...viewsChange,
  },
  'amx:browser:ask': {
    request: z.tuple([idSchema, taskBrowserHandleSchema, idSchema, z.enum(TASK_BROWSER_ASK_ANSWERS)]),
    response: outcomeSchema,
    ...viewsChange,
  },
  /** Gives a page that asks for files those of the computer that it runs on. */
  'amx:browser:files': {
    request: z.tuple([
      idSchema,
      taskBrowserHandleSchema,
      idSchema,
      z.array(z.string().min(1)).min(1).max(50),
    ]),
    response: outcomeSchema,
    ...viewsChange,
  },
  'amx:browser:reopen': { request: oneTask, response: outcomeSchema, ...viewsChange },
  'amx:browser:stop': { request: oneTask, response: outcomeSchema, ...viewsChange },

  /** The sign-ins that are kept on the home for later tasks. */
  'amx:browser:sign-ins': {
    request: noArguments,
    response: z.object({ available: z.boolean(), signIns: z.array(savedSignInSchema) }),
    ...viewsRead,
  },
  /** The site, which of its sign-ins was meant, and whether later tasks use it without asking. */
  'amx:browser:sign-in-rule': {
    request: z.tuple([site, idSchema, z.boolean()]),
    response: outcomeSchema,
    ...viewsChange,
  },
  'amx:browser:sign-in-remove': { request: z.tuple([site]), response: outcomeSchema, ...viewsChange },
  'amx:browser:sign-ins-remove-all': { request: noArguments, response: outcomeSchema, ...viewsChange },

  /** The names that task browsers may open over plain http and at private addresses. */
  'amx:browser:private-sites': { request: noArguments, response: privateSites, ...viewsRead },
  'amx:browser:private-site-allow': { request: z.tuple([site]), response: privateSites, ...viewsChange },
  'amx:browser:private-site-remove': { request: z.tuple([site]), response: privateSites, ...viewsChange },
} as const satisfies RequestDeclarations;

export const browserPushes = {
  /** A picture of a page that the window watches; only the newest counts. */
  'amx:browser:frame': { payload: taskBrowserFrameSchema, surface: 'core' },
  /** What the record of a task says of its browser, after each change. */
  'amx:browser:fact': {
    payload: z.object({ taskId: z.string(), fact: taskBrowserFactSchema }),
    surface: 'core',
  },
} as const satisfies PushDeclarations;
