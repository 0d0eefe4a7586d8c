/*
 * Describes the actions on repositories and projects as data: the tier, the channel that changes
 * something, the channel that reads the current state, and a schema for the input. The functions
 * of an entry follow one value through: toRequest turns it into the arguments for `change`,
 * trailOf picks from arguments, result and earlier state what is worth telling, and done puts that
 * into words. readValue cuts the current state down to the fields that are read back. registered
 * and keyed turn a name or task key into an id against the current list, and throw when nothing
 * fits, so that no request is built.
 */
import { z } from 'zod';
import { contributeTo } from '../forge/contributions.ts';
import { batchAnswerSchema } from '../records/batch.ts';
import { projectTagChangeSchema } from '../records/projectTags.ts';
import {
  type ProjectView,
  type RepoPatch,
  type RepoView,
  repoPatchSchema,
  repoSetupSpecSchema,
} from '../records/repo.ts';
import { contributorDisclosure } from '../story/disclosure.ts';
import { repoPolicyOutcome } from '../words/repoPolicyOutcome.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

const repo = z.string().min(1).describe('The repository: its repo_id, or its name.');
const project = z.string().min(1).describe("The project's task key.");

/**
 * `repos` has no tier because its entries differ in it: removal asks for 'own-words', the others
 * for 'asked'. The two `current` channels also decide the lookup: entries built on `repos` search
 * with registered, those on `projects` with keyed.
 */
const repos = { area: 'projects', current: 'amx:repos:list' } as const;
const projects = { area: 'projects', tier: 'asked', current: 'amx:projects:list' } as const;

export const projectActions = {
  'project-setup': actionLine({
    ...repos,
    tier: 'asked',
    line: 'Sets one project up: "adopt" takes a folder on this computer, "clone" a repository by its clone address, "init" makes a new one.',
    change: 'amx:repos:setup',
    value: z.strictObject({
      kind: z.enum(['adopt', 'clone', 'init']),
      name: z.string().optional(),
      path: z.string().optional(),
      origin: z.string().optional(),
      project: project.optional(),
      key: z.string().optional(),
    }),
    // Takes `path` out so that resolvePath runs on it just when one was given, and an absent path
    // stays absent. The value schema lets any field but `kind` be missing, whatever the kind;
    // repoSetupSpecSchema has the last word, and its parse throws on what it doesn't accept.
    toRequest: ({ path, ...value }, _current, resolvePath) => [
      repoSetupSpecSchema.parse({ ...value, ...(path !== undefined && { path: resolvePath(path) }) }),
    ],
    readValue: (current) => current.map(reading),
    /** The project's own line in Activity tells it. */
    trailOf: (): { name: string } | undefined => undefined,
    done: ({ name }) => `set up ${name}`,
  }),

  'project-settings': actionLine({
    ...repos,
    tier: 'asked',
    line: "Changes a repository's settings: its name, address and scope, where changes go, whether they merge on their own, how carefully tasks work, what each may cost before it asks, whether pull request checks are required, what contributions say of the AI's part in them, and whether work on the captain's own fork goes into it or to the project that it was made from.",
    change: 'amx:repos:configure',
    value: repoPatchSchema.omit({ batchGap: true }).extend({ repo }),
    // `repo` serves to find the repository and must not reach the patch, so it is split off here
    // and replaced by the id.
    toRequest: ({ repo: named, ...patch }, current) => [registered(named, current).id, patch],
    readValue: (current) => current.map(reading),
    // Returns undefined when the patch made no difference, such as a name set to the one it had,
    // so that there is nothing to tell. The name comes from the result, so a renamed repository is
    // told under its new name.
    trailOf([id, patch], result, before) {
      const was = before.find((one) => one.id === id);
      const words = changes(patch, result, was);
      return words.length === 0 ? undefined : { id, name: result.name, words };
    },
    targetOf: ({ id }) => id,
    done: ({ name, words }) => `${name}: ${words.join(', ')}`,
  }),

  'project-runs-on': actionLine({
    ...repos,
    tier: 'asked',
    line: "Chooses the computer that a repository's new tasks run on: one that runs work, or the home.",
    change: 'amx:devices:runs-on',
    value: z.strictObject({
      repo,
      computer: z.string().min(1).describe('Its id or name, or "this-mac" for the home.'),
    }),
    // The repository is resolved here, but the computer goes on as it was given, as an id, a name
    // or "this-mac".
    toRequest: ({ repo: named, computer }, current) => [registered(named, current).id, computer],
    readValue: (current) => current.map(({ id, name, runsOn }) => ({ repo_id: id, name, runsOn })),
    // `computer` is taken from the result, not from the input. It can be missing there, which done
    // words as 'the home'.
    trailOf: ([id], { name, computer }) => ({ id, name, computer }),
    targetOf: ({ id }) => id,
    done: ({ name, computer }) => `${name}: runs on ${computer ?? 'the home'}`,
  }),

  'project-move': actionLine({
    ...repos,
    tier: 'asked',
    line: 'Moves repositories into a project, or out into one of their own. Their open tasks get new keys.',
    change: 'amx:repos:move',
    value: z.strictObject({ repos: z.array(repo).min(1), projectId: z.string().optional() }),
    // One unknown name throws for the whole list, so no part of the move is requested. `projectId`
    // is passed on unchecked and is an id, not a task key; without it the field is left out, which
    // asks for a project of their own.
    toRequest: ({ repos: named, projectId }, current) => [
      {
        repoIds: named.map((one) => registered(one, current).id),
        ...(projectId !== undefined && { projectId }),
      },
    ],
    readValue: (current) => current.map(({ id, projectId }) => ({ repo_id: id, projectId })),
    // Tells what the result says was moved rather than what was asked for; an empty list leaves
    // nothing to tell.
    trailOf: (_args, moved) =>
      moved.repos.length === 0
        ? undefined
        : { project: moved.project.name, repos: moved.repos.map(({ name }) => name) },
    done: ({ repos: names, project: into }) => `moved ${names.join(', ')} to the project ${into}`,
  }),

  'project-batch-answer': actionLine({
    area: 'projects',
    tier: 'judgment',
    line: 'Answers a held batch of approved changes: "try-again" runs its checks anew with what waits in line, "send-back" takes changes out, each with the reason that its crewmate reads.',
    change: 'amx:repos:batch-answer',
    current: 'amx:repos:batches',
    value: z.strictObject({
      repo: z.string().min(1).describe('The repo_id.'),
      action: z.enum(['try-again', 'send-back']),
      head: z.string().describe('The version at which it is held.'),
      changes: z.array(z.strictObject({ taskId: z.string(), reason: z.string() })).optional(),
    }),
    // This entry takes the repo_id itself, with no lookup by name. The rest of the value has to
    // pass batchAnswerSchema, or parse throws.
    toRequest: ({ repo: repoId, ...answer }) => [repoId, batchAnswerSchema.parse(answer)],
    readValue: (current) => current,
    trailOf: ([repoId, { action }], _result, before) => {
      // The label is read from the batches as they were before the answer. When the repository
      // isn't listed or has no open batch, the label becomes an empty string instead of an error.
      const { label = '' } = before.find((one) => one.repoId === repoId)?.open ?? {};
      return { label, action };
    },
    done: ({ label, action }) =>
      action === 'try-again' ? `had batch ${label} tried again` : `sent changes back from batch ${label}`,
  }),

  'project-name': actionLine({
    ...projects,
    line: 'Names a project that has several repositories.',
    change: 'amx:projects:rename',
    value: z.strictObject({ project, name: z.string().min(1) }),
    toRequest: ({ project: key, name }, current) => [keyed(key, current).id, name],
    readValue: (current) => current.map(({ key, name }) => ({ project: key, name })),
    // Both names come from the result. A rename to the same name gives undefined and so tells of
    // no change.
    trailOf: (_args, { name, was }) => (name === was ? undefined : { name, was }),
    done: ({ name, was }) => `renamed the project ${was} to ${name}`,
  }),

  'project-tags': actionLine({
    ...projects,
    line: "Adds, changes or removes a tag that a project's tasks can carry.",
    change: 'amx:projects:tags',
    value: z.strictObject({
      op: z.enum(['add', 'edit', 'remove']),
      project,
      tag: z.string().optional().describe('The id of the tag that is there.'),
      name: z.string().optional(),
      description: z.string().optional(),
    }),
    // Renames the fields for the request: the task key becomes `projectId` and `tag` becomes
    // `tagId`, which is left out when no tag was given. Which fields an `op` needs is checked by
    // projectTagChangeSchema, as the value schema leaves them optional.
    toRequest: ({ project: key, tag, ...change }, current) => [
      projectTagChangeSchema.parse({
        ...change,
        projectId: keyed(key, current).id,
        ...(tag !== undefined && { tagId: tag }),
      }),
    ],
    readValue: (current) => current.map(({ key, tags }) => ({ project: key, tags })),
    trailOf: (_args, { done }) => done,
    // An edit has `was` just when the name changed: with name "ui" and was "design" it reads
    // "renamed the tag design to ui", without `was` "changed the tag ui".
    done({ op, name, was }) {
      if (op !== 'edit') return `${op === 'add' ? 'added' : 'removed'} the tag ${name}`;
      return was === undefined ? `changed the tag ${name}` : `renamed the tag ${was} to ${name}`;
    },
  }),

  'project-remove': actionLine({
    ...repos,
    tier: 'own-words',
    line: 'Removes a project from the app once all its tasks are closed. Its folder stays as it is.',
    change: 'amx:repos:remove',
    value: z.strictObject({ repo }),
    toRequest: ({ repo: named }, current) => [registered(named, current).id],
    readValue: (current) => current.map(reading),
    /** The project's own line in Activity tells it. */
    trailOf: (): { name: string } | undefined => undefined,
    done: ({ name }) => `removed ${name}`,
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

export const projectFolderActions = {
  'projects-folder': actionLine({
    area: 'projects',
    tier: 'own-words',
    line: "Chooses the folder where new projects are made; null is the app's own.",
    change: 'amx:settings:projects-folder:set',
    current: 'amx:settings:projects-folder:get',
    value: z.strictObject({ path: z.string().nullable() }),
    // null has to get round resolvePath, because it stands for the app's own folder and is no
    // path.
    toRequest: ({ path }, _current, resolvePath) => [path === null ? null : resolvePath(path)],
    // The current state has a path even when the folder isn't custom. Giving null then keeps what
    // is read in the same form as what can be set.
    readValue: ({ path, custom }) => ({ path: custom ? path : null }),
    done: ({ path }) =>
      path === null ? "new projects go in the app's own folder" : `new projects go in ${path}`,
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

/**
 * The form in which setup, settings and removal read a repository back. `noChecks` is turned
 * round: when it is undefined, `requireChecks` is true. `disclosure` appears just with a
 * contribution destination, empty when there is no line to say, and `contributeTo` just with a
 * fork, so a missing field means that the choice doesn't apply.
 */
function reading(repo: RepoView) {
  const { id, name, origin, delivery, autonomy, rigor, scope, costLimit, noChecks } = repo;
  return {
    repo_id: id,
    name,
    origin,
    delivery,
    autonomy,
    rigor,
    scope,
    costLimit,
    requireChecks: noChecks === undefined,
    ...(repo.contribution?.destination && { disclosure: contributorDisclosure(repo) ?? '' }),
    ...(repo.contribution?.fork && { contributeTo: contributeTo(repo) }),
  };
}

/**
 * Searches the whole list by id before it tries names, so a repository named like another's id
 * can't take its place. Names must match exactly, and of two with the same name the first in the
 * list is taken.
 */
function registered(named: string, all: readonly RepoView[]): RepoView {
  const found = all.find(({ id }) => id === named) ?? all.find(({ name }) => name === named);
  if (found === undefined) throw new Error(`No project is named "${named}". Look with app_state.`);
  return found;
}

/**
 * The key is put in capitals first, so "abc" finds "ABC". Archived projects are passed over, even
 * when their key fits.
 */
function keyed(key: string, all: readonly ProjectView[]): ProjectView {
  const found = all.find((one) => one.key === key.toUpperCase() && !one.archived);
  if (found === undefined) throw new Error(`No project has the task key ${key}. Look with app_state.`);
  return found;
}

/** What of a patch made a difference, each in a few words. */
function changes(patch: RepoPatch, now: RepoView, was: RepoView | undefined): readonly string[] {
  const { delivery, autonomy, rigor } = patch;
  // A policy set to the value it had is dropped. One that the patch leaves out differs from the
  // earlier value too, and is then passed with the value undefined.
  const policies = repoPolicyOutcome({
    ...(delivery !== was?.delivery && { delivery }),
    ...(autonomy !== was?.autonomy && { autonomy }),
    ...(rigor !== was?.rigor && { rigor }),
  });
  const checked = now.noChecks === undefined;
  // Name, address, scope, cost limit, checks and disclosure compare the result with the earlier
  // state. Where work goes compares the patch instead, so a choice that waits for running tasks is
  // still told, with that condition added. With "a" renamed to "b" and nothing else changed, the
  // list is ["renamed from a"].
  return [
    ...(now.name === was?.name ? [] : [`renamed from ${was?.name ?? ''}`]),
    ...(now.origin === was?.origin ? [] : [`lives at ${now.origin ?? 'this computer alone'}`]),
    ...(now.scope === was?.scope ? [] : [now.scope === null ? 'no scope' : 'another scope']),
    ...(policies === '' ? [] : [policies]),
    ...(sameLimit(now.costLimit, was?.costLimit) ? [] : [costLimitWords(now.costLimit)]),
    ...(checked === (was?.noChecks === undefined)
      ? []
      : [`pull request checks ${checked ? 'required' : 'not required'}`]),
    ...(now.disclosure === was?.disclosure ? [] : [disclosureWords(now)]),
    ...(patch.contributeTo === undefined || (was && contributeTo(was) === patch.contributeTo)
      ? []
      : [
          `work goes to ${patch.contributeTo === 'fork' ? 'the fork' : 'the original project'}${now.contribution?.next ? ' once the tasks under way are done' : ''}`,
        ]),
  ];
}

function disclosureWords(repo: RepoView): string {
  const line = contributorDisclosure(repo);
  return line === undefined ? 'contributions say nothing of AI' : `contributions say "${line}"`;
}

/**
 * Compares by content, since two reads give separate objects: {usd: 5} twice gives the same text.
 * An absent earlier limit counts as null, the usual one.
 */
function sameLimit(one: RepoView['costLimit'], other: RepoView['costLimit'] = null): boolean {
  return JSON.stringify(one) === JSON.stringify(other);
}

function costLimitWords(limit: RepoView['costLimit']): string {
  // null must be ruled out first, because `in` throws on it. Then {usd: 5} reads "a cost limit of
  // $5 for each task", and an object without `usd` means no limit.
  if (limit === null) return 'the usual cost limit';
  return 'usd' in limit ? `a cost limit of $${limit.usd} for each task` : 'no cost limit';
}
