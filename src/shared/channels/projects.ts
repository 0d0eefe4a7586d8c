import { z } from 'zod';
import { forgeKindSchema, forgeProjectSchema } from '../forge/forgeKinds.ts';
import { batchAnswerSchema } from '../records/batch.ts';
import { batchesViewSchema } from '../records/batchesView.ts';
import { forgesViewSchema } from '../records/forges.ts';
import { projectTagChangeResultSchema, projectTagChangeSchema } from '../records/projectTags.ts';
import {
  projectsFolderSchema,
  projectViewSchema,
  repoMoveResultSchema,
  repoMoveTargetSchema,
  repoPatchSchema,
  repoSetupAnswerSchema,
  repoSetupSpecSchema,
  repoViewSchema,
} from '../records/repo.ts';
import { tagCheckChangeSchema, tagCheckViewSchema } from '../records/tagCheck.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import { type PushDeclarations, type RequestDeclarations, viewsChange, viewsRead } from './declaration.ts';

const named = { id: z.string(), name: z.string() };

export const projectRequests = {
  'amx:repos:list': { request: noArguments, response: z.array(repoViewSchema), ...viewsRead },
  'amx:repos:setup': {
    request: z.tuple([repoSetupSpecSchema]),
    response: repoSetupAnswerSchema,
    ...viewsChange,
  },
  'amx:repos:configure': {
    request: z.tuple([idSchema, repoPatchSchema]),
    response: repoViewSchema,
    ...viewsChange,
  },
  'amx:repos:move': {
    request: z.tuple([repoMoveTargetSchema]),
    response: repoMoveResultSchema,
    ...viewsChange,
  },
  /** Why a repository can't be removed now, such as its open tasks. */
  'amx:repos:removal': {
    request: z.tuple([idSchema]),
    response: z.object({ refusal: z.string().nullable() }),
    ...viewsRead,
  },
  'amx:repos:remove': { request: z.tuple([idSchema]), response: z.object(named), ...viewsChange },
  /** Only of projects with changes in line or in a batch, or whose last one has just ended. */
  'amx:repos:batches': { request: noArguments, response: z.array(batchesViewSchema), ...viewsRead },
  'amx:repos:batch-answer': {
    request: z.tuple([idSchema, batchAnswerSchema]),
    response: okSchema,
    ...viewsChange,
  },
  'amx:projects:list': { request: noArguments, response: z.array(projectViewSchema), ...viewsRead },
  'amx:projects:rename': {
    request: z.tuple([idSchema, z.string()]),
    response: z.object({ ...named, was: z.string() }),
    ...viewsChange,
  },
  'amx:forges:view': { request: noArguments, response: forgesViewSchema, ...viewsRead },
  /** Signs in to a code host, of which the asking window hears under its id. The kind is for a host that isn't known. */
  'amx:forges:sign-in': {
    request: z.tuple([idSchema, z.strictObject({ signInId: idSchema, kind: forgeKindSchema.optional() })]),
    response: okSchema,
    ...viewsChange,
  },
  'amx:forges:sign-out': { request: z.tuple([idSchema]), response: okSchema, ...viewsChange },
  /** The projects of a signed-in code host; not complete when the listing stopped before its end. */
  'amx:forges:projects': {
    request: z.tuple([z.string()]),
    response: z.object({ projects: z.array(forgeProjectSchema), complete: z.boolean() }),
    ...viewsRead,
  },
  'amx:projects:tags': {
    request: z.tuple([projectTagChangeSchema]),
    response: projectTagChangeResultSchema,
    ...viewsChange,
  },
  'amx:projects:tag-check:get': {
    request: z.tuple([idSchema]),
    response: tagCheckViewSchema,
    ...viewsRead,
  },
  'amx:projects:tag-check': {
    request: z.tuple([tagCheckChangeSchema]),
    response: tagCheckViewSchema,
    ...viewsChange,
  },
  'amx:settings:projects-folder:get': {
    request: noArguments,
    response: projectsFolderSchema,
    ...viewsRead,
  },
  /** Null is the app's own folder again. */
  'amx:settings:projects-folder:set': {
    request: z.tuple([z.string().nullable()]),
    response: projectsFolderSchema,
    ...viewsChange,
  },
} as const satisfies RequestDeclarations;

export const projectPushes = {
  /** The sign-ins to code hosts, after a change of any of them. */
  /** How one project's batches stand now. */
  'amx:repos:batches': { payload: batchesViewSchema, surface: 'core' },
  /** How the check of a project's existing tasks goes on. */
  'amx:projects:tag-check': { payload: tagCheckViewSchema, surface: 'core' },
  'amx:forges:changed': { payload: forgesViewSchema, surface: 'core' },
} as const satisfies PushDeclarations;
