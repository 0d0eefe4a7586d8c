import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { hasChangeRequests, type KnownForgeHost } from '../../shared/forge/forgeKinds.ts';
import { forgeOf } from '../../shared/forge/forgeOf.ts';
import {
  projectsJoinOrKey,
  projectsNoSuchKey,
  projectsScratchTakesNone,
} from '../../shared/i18n/messages.ts';
import type { RepoView } from '../../shared/records/repo.ts';
import { projectIdOfRepo, SCRATCH_PROJECT } from '../storage/projectKey.ts';
import type { RepoStore } from '../storage/repoStore.ts';
import type { Setting } from '../storage/settings/setting.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { ProjectRecord } from '../storage/tasks/projectStore.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { addressKey, withoutSignIn } from './address.ts';

/** The project that a new repository belongs to: one that is there, by its task key, or one of its own. */
export interface Joining {
  readonly project?: string | undefined;
  readonly key?: string | undefined;
}

export interface RegistrationsOptions {
  readonly repos: RepoStore;
  readonly tasks: Pick<TaskService, 'atomic' | 'projects'>;
  readonly settings: Pick<SettingsStore, 'get' | 'set'>;
  readonly now: () => number;
  readonly knownHosts: () => readonly KnownForgeHost[];
}

type NewRepo = Pick<RepoView, 'name' | 'path' | 'origin'> &
  Partial<Pick<RepoView, 'kind' | 'setupKind' | 'autonomy'>>;
type Place = Pick<RepoView, 'path' | 'origin'>;

const removedSchema = z.array(z.object({ id: z.string(), path: z.string(), origin: z.string().nullable() }));

/** The repositories that were removed. One that comes back has its id again, and with it its tasks and its task key. */
const REMOVED: Setting<z.infer<typeof removedSchema>> = {
  key: 'removed-repositories',
  schema: removedSchema,
  fallback: [],
};

/** Writes repositories into the record and takes them out, each with what that means for its project. */
export class Registrations {
  readonly #options: RegistrationsOptions;

  constructor(options: RegistrationsOptions) {
    this.#options = options;
  }

  /** Refuses what can't be joined before anything is made. */
  refuse(joining: Joining, place: Place): void {
    const { project, key } = joining;
    if (project !== undefined && key !== undefined) throw new Error(projectsJoinOrKey());
    this.#joined(joining);
    if (key !== undefined && this.#returning(joining, place) === undefined) {
      this.#options.tasks.projects.freeKey(key);
    }
  }

  add(repo: NewRepo, joining: Joining): RepoView {
    const { repos, tasks, settings, now } = this.#options;
    const origin = repo.origin && withoutSignIn(repo.origin);
    return tasks.atomic(() => {
      const id = this.#returning(joining, repo) ?? randomUUID();
      const projectId = this.#joined(joining)?.id ?? projectIdOfRepo(id);
      const host = this.hostOf(origin);
      const added = repos.add(
        {
          kind: 'project',
          autonomy: false,
          delivery: hasChangeRequests(host?.kind) ? 'direct-pr' : 'local-only',
          rigor: 'standard',
          costLimit: null,
          runsOn: null,
          scope: null,
          ...repo,
          id,
          projectId,
          origin,
          host,
        },
        now(),
      );
      const { key } = joining;
      tasks.projects.ensureForRepo({ id, name: repo.name, ...(key !== undefined && { key }) });
      tasks.projects.followRepos(projectId);
      settings.set(REMOVED, this.#removedWithout(added));
      return added;
    });
  }

  remove(repo: RepoView): void {
    const { repos, tasks, settings } = this.#options;
    const { id, path, origin, projectId } = repo;
    tasks.atomic(() => {
      repos.remove(id);
      tasks.projects.followRepos(projectId);
      settings.set(REMOVED, [...this.#removedWithout(repo), { id, path, origin }]);
    });
  }

  /** The code host, or the plain git server, that an address lies on. */
  hostOf(origin: string | null): RepoView['host'] {
    const { kind, host } = forgeOf(origin, this.#options.knownHosts());
    return kind === 'none' || host === undefined ? null : { kind, name: host };
  }

  #joined({ project }: Joining): ProjectRecord | undefined {
    if (project === undefined) return undefined;
    const joined = this.#options.tasks.projects.byKey(project.trim());
    if (joined?.id === SCRATCH_PROJECT.id) throw new Error(projectsScratchTakesNone());
    if (joined === undefined || joined.archivedAt !== null)
      throw new Error(projectsNoSuchKey({ key: project }));
    return joined;
  }

  /** The id of a repository that was removed and comes back; not when it is to have another task key than it had. */
  #returning({ key }: Joining, place: Place): string | undefined {
    const { repos, settings, tasks } = this.#options;
    const id = settings.get(REMOVED).find((removed) => this.#isSame(removed, place))?.id;
    if (id === undefined || repos.get(id) !== undefined) return undefined;
    const former = tasks.projects.get(projectIdOfRepo(id))?.key;
    return key === undefined || key.trim().toUpperCase() === former ? id : undefined;
  }

  #removedWithout(place: Place) {
    return this.#options.settings.get(REMOVED).filter((removed) => !this.#isSame(removed, place));
  }

  #isSame(one: Place, other: Place): boolean {
    if (one.path === other.path) return true;
    const known = this.#options.knownHosts();
    const keys = [one.origin, other.origin].map((origin) => origin && addressKey(origin, known));
    return keys[0] !== null && keys[0] === keys[1];
  }
}
