/*
 * Finds the projects that a written name may mean, first among the repos set up here and then on
 * the code hosts. Local repos are matched by several names in a loosened spelling, or by their
 * exact path or key. The hosts come from the sign-ins and the list of public hosts, and both
 * halves are joined into one text for the model.
 */
import { basename } from 'node:path';
import { forgeOf } from '../../../shared/forge/forgeOf.ts';
import type { RepoView } from '../../../shared/records/repo.ts';
import type { HomeForges } from '../../forge/homeForges.ts';
import { listedHosts } from '../../forge/listings/listedHosts.ts';
import { remoteProjectsText } from '../../forge/listings/remoteProjectsText.ts';
import { exactName, sameLetters } from '../../forge/listings/writtenName.ts';
import type { ForgeSignIns } from '../../forge/signIns/forgeSignIns.ts';
import type { RepoStore } from '../../storage/repoStore.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { createLocateProjectTool } from '../../tools/locateProject.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

export interface ProjectToolOwners {
  readonly repos: Pick<RepoStore, 'list'>;
  readonly tasks: { readonly projects: Pick<TaskService['projects'], 'get'> };
  readonly forges: Pick<HomeForges, 'accountForge' | 'kindOf'>;
  readonly forgeSignIns: Pick<ForgeSignIns, 'view'>;
}

/** The projects that the captain speaks of, wherever they are. */
export function projectTools(owners: ProjectToolOwners): readonly SteerwrightTool[] {
  return [
    createLocateProjectTool<SteerwrightCall>(async (name) => {
      const here = projectsHere(owners, name);
      // Called even after a local match, which foundLocally tells it of. An empty answer is
      // filtered out below and leaves no blank line.
      const there = await remoteProjectsText({ name, foundLocally: here.length > 0 }, hostsOf(owners));
      const found =
        here.length > 0
          ? ['Set up on this computer:', ...here]
          : [`No project set up here is named like "${name}".`];
      return [...found, there].filter((words) => words !== '').join('\n');
    }),
  ];
}

function projectsHere({ repos, tasks }: ProjectToolOwners, written: string): readonly string[] {
  // An address names its project in its path, which is longer on a host with groups.
  const exact = [true, false].flatMap((isNested) => exactName(written, isNested) ?? []);
  // The words as written count only if no address could be read from them. Both sides go through
  // sameLetters, as they would not be comparable otherwise.
  const wanted = (exact.length > 0 ? exact : [written]).map(sameLetters);
  return repos.list().flatMap((repo) => {
    const project = tasks.projects.get(repo.projectId);
    const names = [repo.name, basename(repo.path), fullNameOf(repo), project?.name ?? ''].map(sameLetters);
    // Part of a name is enough, so several repos can match and each gets its own line. It works
    // one way: the written words must lie within the name, not the name within them.
    const isMeant = wanted.some((letters) => names.some((name) => name.includes(letters)));
    // Path and key are compared with the raw words, whole and in the same case.
    if (!isMeant && written !== repo.path && written !== project?.key) return [];
    // A repo without a project or an origin leaves a gap here, which filter(Boolean) drops.
    const facts = [`repo_id ${repo.id}`, project && `key ${project.key}`, `folder ${repo.path}`, repo.origin];
    return `- ${[repo.name, ...facts.filter(Boolean)].join(' | ')}`;
  });
}

/**
 * An origin without a known owner and name gives "/" and not the word "undefined".
 */
function fullNameOf({ origin }: Pick<RepoView, 'origin'>): string {
  const { owner = '', name = '' } = forgeOf(origin);
  return `${owner}/${name}`;
}

/** The public hosts, and each that there is a sign-in for. A plain Git server has no projects that it could list. */
function hostsOf({ forges, forgeSignIns }: ProjectToolOwners) {
  const { hosts, signIns } = forgeSignIns.view();
  // Keeps a host out of this list if a sign-in names it, so it can't appear in both. With sign-ins
  // for github.com and git.test, and github.com and gitlab.com as public hosts, github.com is
  // listed as signed in, gitlab.com as signed out, and git.test is dropped.
  const signedOut = hosts.filter(({ host }) => !signIns.some((signIn) => signIn.host === host));
  return listedHosts(forges, [
    ...signIns
      .filter(({ host }) => forges.kindOf(host) !== undefined)
      .map(({ host, name, login = null }) => ({ host, name, login, signedIn: true })),
    ...signedOut.map(({ host, name }) => ({ host, name, login: null, signedIn: false })),
  ]);
}
