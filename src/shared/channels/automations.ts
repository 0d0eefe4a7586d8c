import { z } from 'zod';
import {
  automationListSchema,
  automationNotesSchema,
  automationRuleSchema,
  automationRunSchema,
  automationSaveSchema,
  automationSpecSchema,
  RULE_NOTES_MAX_CHARS,
} from '../records/automation.ts';
import { keptJobsViewSchema, keptJobViewSchema } from '../records/keptJob.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import { type PushDeclarations, type RequestDeclarations, viewsChange, viewsRead } from './declaration.ts';

export const automationRequests = {
  'amx:automation:list': { request: noArguments, response: automationListSchema, ...viewsRead },
  /** Answers the rule once it has its place among the events that it waits for. */
  'amx:automation:save': {
    request: z.tuple([automationSaveSchema]),
    response: automationRuleSchema,
    ...viewsChange,
  },
  'amx:automation:delete': {
    request: z.tuple([idSchema]),
    response: z.object({ deleted: z.boolean() }),
    ...viewsChange,
  },
  'amx:automation:state': {
    request: z.tuple([idSchema, z.enum(['enabled', 'paused'])]),
    response: automationRuleSchema,
    ...viewsChange,
  },
  'amx:automation:pause-all': {
    request: noArguments,
    response: z.object({ paused: z.int() }),
    ...viewsChange,
  },
  /** The next moments of a schedule; none for a rule on events. */
  'amx:automation:preview': {
    request: z.tuple([automationSpecSchema]),
    response: z.object({ dates: z.array(z.number()) }),
    ...viewsRead,
  },
  'amx:automation:runs': {
    request: z.tuple([idSchema]),
    response: z.array(automationRunSchema),
    ...viewsRead,
  },
  /** Every version of the page that a rule's runs leave one another, the newest first. */
  'amx:automation:notes': {
    request: z.tuple([idSchema]),
    response: z.array(automationNotesSchema),
    ...viewsRead,
  },
  'amx:automation:notes:set': {
    request: z.tuple([idSchema, z.string().max(RULE_NOTES_MAX_CHARS)]),
    response: z.array(automationNotesSchema),
    ...viewsChange,
  },
  /** Jobs that outlived their tasks. */
  'amx:automation:kept': { request: noArguments, response: keptJobsViewSchema, ...viewsRead },
  /** Runs the job's own check. */
  'amx:automation:kept-check': {
    request: z.tuple([idSchema]),
    response: keptJobViewSchema,
    ...viewsChange,
  },
  /** Where the removal fails, the job is answered as it stands then. */
  'amx:automation:kept-remove': {
    request: z.tuple([idSchema]),
    response: z.object({ id: z.string(), removed: z.boolean(), job: keptJobViewSchema.optional() }),
    ...viewsChange,
  },
  'amx:automation:kept-forget': {
    request: z.tuple([idSchema]),
    response: z.object({ id: z.string() }),
    ...viewsChange,
  },
} as const satisfies RequestDeclarations;

export const automationPushes = {
  /** The rules, their runs or their notes changed: read them again. */
  'amx:automation:changed': { payload: okSchema, surface: 'core' },
} as const satisfies PushDeclarations;
