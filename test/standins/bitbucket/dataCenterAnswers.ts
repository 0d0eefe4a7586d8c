/*
 * Builds the JSON that a Data Center server answers for projects and pull requests. Links carry
 * the host, which is therefore handed down through each nested answer. A pull request embeds the
 * full project answer on both of its sides, and its version comes from the project, which counts
 * the changes.
 */
import type { HostedProject, HostedPull } from './hostedProject.ts';

// Each of these is a part of what a Data Center server answers, in its own names and types.

export function keyOf({ owner }: HostedProject): string {
  // The owner "scm/shop" gives the key SHOP, and "scm/~ann" gives ~ANN, whose tilde marks a
  // personal project.
  return owner.replace(/^scm\//, '').toUpperCase();
}

export function projectAnswer(host: string, project: HostedProject): Readonly<Record<string, unknown>> {
  const key = keyOf(project);
  return {
    id: project.id,
    slug: project.name,
    name: project.name,
    scmId: 'git',
    state: 'AVAILABLE',
    public: !project.isPrivate,
    project: { key, id: 1, name: key, type: key.startsWith('~') ? 'PERSONAL' : 'NORMAL' },
    ...(project.parent && { origin: projectAnswer(host, project.parent) }),
    links: { self: [{ href: `https://${host}/projects/${key}/repos/${project.name}/browse` }] },
  };
}

export function pullAnswer(host: string, project: HostedProject, pull: HostedPull) {
  // Has to stay first: versionOf refreshes the pull request, so the fields read after it belong to
  // the version that is told.
  const version = project.versionOf(pull);
  const { number: id, mergedAs, state } = pull;
  const refOf = (home: HostedProject, branch: string, latestCommit: string) => ({
    id: `refs/heads/${branch}`,
    displayId: branch,
    latestCommit,
    type: 'BRANCH',
    repository: projectAnswer(host, home),
  });
  // An empty description, no reviewers and no merge differ here: the description and the merge
  // commit are left out, while the reviewers become an empty list.
  return {
    id,
    version,
    title: pull.title,
    ...(pull.body && { description: pull.body }),
    state: mergedAs ? 'MERGED' : state === 'open' ? 'OPEN' : 'DECLINED',
    open: state === 'open',
    closed: state === 'closed',
    draft: pull.draft,
    updatedDate: pull.updatedAt,
    fromRef: refOf(pull.from, pull.branch, pull.headSha),
    toRef: refOf(project, pull.base, project.tip(pull.base) ?? ''),
    reviewers: (project.reviewers.get(id) ?? []).map((name) => ({
      user: { name, slug: name, displayName: name },
      role: 'REVIEWER',
      approved: false,
      status: 'UNAPPROVED',
    })),
    ...(mergedAs && { properties: { mergeCommit: { id: mergedAs, displayId: mergedAs.slice(0, 11) } } }),
    links: {
      self: [
        { href: `https://${host}/projects/${keyOf(project)}/repos/${project.name}/pull-requests/${id}` },
      ],
    },
  };
}
