/*
 * Builds the JSON that Bitbucket Cloud answers for accounts, workspaces, projects and pull
 * requests, and trims such an answer to the fields a caller asked for. Ids come from uuidOf over
 * fixed words, so an account and the workspace of the same name share one id wherever they appear.
 * Answers nest: a pull request holds its author and both repositories, and a project holds its
 * owner and parent.
 */
import { type HostedProject, type HostedPull, uuidOf } from './hostedProject.ts';

// Each of these is a part of what Bitbucket Cloud answers, in its own names and types.

export const WEB = 'https://bitbucket.org';

export function accountAnswer(login: string) {
  return {
    type: 'user',
    uuid: uuidOf(`account ${login}`),
    username: login,
    nickname: login,
    display_name: login,
  };
}

export function workspaceAnswer(slug: string) {
  // A person's own workspace has the person's id.
  return { type: 'workspace', slug, uuid: uuidOf(`account ${slug}`), name: slug };
}

/**
 * Calls itself for the parent, so a fork of a fork carries the whole chain, ending in null. It
 * keeps to one parameter because routes hand it straight to map, which also passes an index.
 */
export function projectAnswer(project: HostedProject): Readonly<Record<string, unknown>> {
  const { fullName, parent } = project;
  return {
    type: 'repository',
    uuid: project.uuid,
    full_name: fullName,
    name: project.name,
    slug: project.name,
    scm: 'git',
    is_private: project.isPrivate,
    owner: accountAnswer(project.owner),
    mainbranch: { type: 'branch', name: project.defaultBranch },
    updated_on: new Date(project.updatedAt).toISOString(),
    links: { html: { href: `${WEB}/${fullName}` } },
    parent: parent ? projectAnswer(parent) : null,
  };
}

export function pullAnswer(project: HostedProject, pull: HostedPull) {
  // The refresh has to come before the fields are copied out, or headSha and state could be those
  // from before a push.
  project.refresh(pull);
  const { number: id, from, branch, base, headSha, mergedAs, state } = pull;
  const sideOf = (home: HostedProject, name: string, sha: string) => ({
    branch: { name },
    commit: { type: 'commit', hash: shortId(sha) },
    repository: { type: 'repository', full_name: home.fullName, uuid: home.uuid, name: home.name },
  });
  // The state looks at mergedAs first: a closed pull request counts as DECLINED only when nothing
  // was merged.
  return {
    type: 'pullrequest',
    id,
    title: pull.title,
    description: pull.body,
    state: mergedAs ? 'MERGED' : state === 'open' ? 'OPEN' : 'DECLINED',
    draft: pull.draft,
    queued: pull.queued ?? false,
    source: sideOf(from, branch, headSha),
    destination: sideOf(project, base, project.tip(base) ?? ''),
    merge_commit: mergedAs ? { hash: shortId(mergedAs) } : null,
    author: accountAnswer(pull.login),
    links: { html: { href: `${WEB}/${project.fullName}/pull-requests/${id}` } },
    updated_on: new Date(pull.updatedAt).toISOString(),
  };
}

function shortId(sha: string): string {
  return sha.slice(0, 12);
}

/** Only the fields that were asked for, such as "next,values.full_name". */
export function withFields(body: unknown, fields: string | null): unknown {
  if (fields === null) return body;
  return picked(
    body,
    fields.split(',').map((field) => field.split('.')),
  );
}

/**
 * Walks value and paths together. For "next,values.full_name" the paths are [next] and [values,
 * full_name]; below values, [full_name] is left. An array uses up no step, so the same paths apply
 * to its items.
 */
function picked(value: unknown, paths: readonly (readonly string[])[]): unknown {
  if (paths.some((path) => path.length === 0) || typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map((item) => picked(item, paths));
  return Object.fromEntries(
    Object.entries(value).flatMap(([name, inner]) => {
      // A path that ends at this name leaves an empty rest, and the next call takes that as a wish
      // for the whole value.
      const below = paths.filter(([first]) => first === name).map(([, ...rest]) => rest);
      return below.length === 0 ? [] : [[name, picked(inner, below)]];
    }),
  );
}
