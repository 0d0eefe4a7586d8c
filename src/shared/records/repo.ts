import { z } from 'zod';
import { forgeKindSchema } from '../forge/forgeKinds.ts';
import { costLimitSchema } from './costLimit.ts';
import { projectTagViewSchema } from './projectTags.ts';
import { repoDeliverySchema, repoKindSchema, repoPolicyPatchSchema } from './taskPolicies.ts';
import { RIGORS } from './workShape.ts';

export const repoSetupKindSchema = z.enum(['init', 'clone', 'adopt']);
export type RepoSetupKind = z.infer<typeof repoSetupKindSchema>;

/** A project's identity on a code host that contributions to it go through. */
export const contributionProjectSchema = z.object({
  /** The host's own number for it, or on Bitbucket Cloud its lasting name. */
  id: z.int().or(z.string()),
  /** Owner and name, as the host spells them. */
  fullName: z.string(),
  /** Its clone address. */
  origin: z.string(),
});
export type ContributionProject = z.infer<typeof contributionProjectSchema>;

/** How work reaches a project that the captain can't push to: through a fork of their own. */
export const contributionRouteSchema = z.object({
  /** The project that the route was read for: another address is another route. */
  project: contributionProjectSchema,
  /** Nothing while none is known yet. */
  fork: contributionProjectSchema.nullable(),
  /** Where finished work goes; null while none is chosen, as for a project that is a fork itself. */
  destination: z.literal('upstream').nullable(),
  /** The project that takes finished work once the tasks under way are done: the fork, or the one it was made from. */
  next: contributionProjectSchema.optional(),
  /** A request for a fork has left, and nobody knows what came of it: none is sent again. */
  creationAttempted: z.boolean(),
});
export type ContributionRoute = z.infer<typeof contributionRouteSchema>;

/** A registered repository as every part of the app sees it. */
export const repoViewSchema = z.object({
  id: z.string(),
  name: z.string(),
  /** Its folder on this computer. */
  path: z.string(),
  /** The project that gives its tasks their keys. */
  projectId: z.string(),
  /** How it was added; absent for one that an earlier version added. */
  setupKind: repoSetupKindSchema.optional(),
  kind: repoKindSchema,
  /** Its address elsewhere, or null for one that is only here. */
  origin: z.string().nullable(),
  /** The code host that the address lies on; null for none. */
  host: z
    .object({
      kind: forgeKindSchema.or(z.literal('git')),
      name: z.string(),
    })
    .nullable(),
  delivery: repoDeliverySchema,
  autonomy: z.boolean(),
  rigor: z.enum(RIGORS),
  /** What each of its tasks may cost before it asks; null follows the app. */
  costLimit: costLimitSchema.nullable(),
  /** The computer that its tasks run on, or the automatic choice; null for this one. */
  runsOn: z.string().nullable(),
  /** The captain's words on what belongs to the project. */
  scope: z.string().nullable(),
  contribution: contributionRouteSchema.optional(),
  /**
   * There while pull requests merge without checks: since the captain said so, or since a task's crewmate declared, at a
   * version of its change, that none run here.
   */
  noChecks: z
    .object({ at: z.number(), by: z.object({ task: z.string(), head: z.string() }).optional() })
    .optional(),
  /** How long the oldest approved change waits before a batch starts; absent for none. */
  batchGap: z.number().optional(),
  /** What contributions to it say of the AI's part in them: absent for the usual words, empty for none. */
  disclosure: z.string().optional(),
});
export type RepoView = z.infer<typeof repoViewSchema>;

/** What gives tasks their keys, with the repositories that belong to it. */
export const projectViewSchema = z.object({
  id: z.string(),
  key: z.string(),
  name: z.string(),
  /** The ids of its repositories. */
  repos: z.array(z.string()),
  archived: z.boolean(),
  tags: z.array(projectTagViewSchema),
});
export type ProjectView = z.infer<typeof projectViewSchema>;

const joining = {
  /** The task key of the project that it joins. */
  project: z.string().optional(),
  /** A task key of its own for a new project. */
  key: z.string().optional(),
};

export const repoSetupSpecSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('init'), name: z.string(), ...joining }),
  z.strictObject({ kind: z.literal('clone'), origin: z.string(), name: z.string().optional(), ...joining }),
  z.strictObject({ kind: z.literal('adopt'), path: z.string(), name: z.string().optional(), ...joining }),
]);
export type RepoSetupSpec = z.infer<typeof repoSetupSpecSchema>;

/** What can be changed of a repository that is registered. */
export const repoPatchSchema = repoPolicyPatchSchema.extend({
  name: z.string().optional(),
  origin: z.string().trim().min(1).optional(),
  /** Null clears it. */
  scope: z.string().max(10_000).nullable().optional(),
  /** False: pull requests merge without waiting for their checks. */
  requireChecks: z.boolean().optional(),
  /** In milliseconds; null for none. */
  batchGap: z.int().min(0).nullable().optional(),
  /** What contributions say of the AI's part in them: null for the usual words, empty for none. */
  disclosure: z.string().max(1_000).nullable().optional(),
  /** Where finished work on the captain's own fork goes. It waits for the tasks under way. */
  contributeTo: z.enum(['fork', 'upstream']).optional(),
});
export type RepoPatch = z.infer<typeof repoPatchSchema>;

/** Where new projects are made. */
export const projectsFolderSchema = z.object({
  path: z.string(),
  /** False while it is the app's own folder of projects. */
  custom: z.boolean(),
});
export type ProjectsFolder = z.infer<typeof projectsFolderSchema>;

export const repoSetupAnswerSchema = z.object({
  repo: repoViewSchema,
  /** False when it was registered already and is answered as it is. */
  created: z.boolean(),
  /** The folder that a removed project had left, when it was taken again. */
  leftFolder: z.string().optional(),
  /** An adopted plain folder was made a repository. */
  initializedGit: z.literal(true).optional(),
  createdInitialCommit: z.literal(true).optional(),
});
export type RepoSetupAnswer = z.infer<typeof repoSetupAnswerSchema>;

/** Moves repositories into a project, or each out into one of its own. */
export const repoMoveTargetSchema = z.strictObject({
  repoIds: z.array(z.string()).min(1),
  /** The project they move into; without one they get a project of their own. */
  projectId: z.string().optional(),
  /** The task key of a project of their own. */
  key: z.string().optional(),
});
export type RepoMoveTarget = z.infer<typeof repoMoveTargetSchema>;

export const repoMoveResultSchema = z.object({
  project: z.object({ id: z.string(), name: z.string() }),
  repos: z.array(z.object({ id: z.string(), name: z.string() })),
});
export type RepoMoveResult = z.infer<typeof repoMoveResultSchema>;
