import { mkdir, realpath, stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { z } from 'zod';
import { contributionOriginMatches, forkAddress } from '../../shared/forge/contributions.ts';
import type { KnownForgeHost } from '../../shared/forge/forgeKinds.ts';
import {
  projectsFolderWrong,
  projectsGone,
  projectsKeptHere,
  projectsNoFolder,
  projectsPersonalFixed,
} from '../../shared/i18n/messages.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type {
  ProjectsFolder,
  RepoPatch,
  RepoSetupAnswer,
  RepoSetupSpec,
  RepoView,
} from '../../shared/records/repo.ts';
import { repoConfiguredEvent } from '../../shared/records/taskPolicies.ts';
import { currentActor } from '../actor.ts';
import { PERSONAL_WORKSPACE_NAME } from '../common/paths.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { clearCutOffClones } from '../git/clone.ts';
import { setManagedOriginPush } from '../git/managedPush.ts';
import type { NamingRule } from '../git/naming.ts';
import type { RepoStore } from '../storage/repoStore.ts';
import type { Setting } from '../storage/settings/setting.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { refuseSignInIn, withoutSignIn } from './address.ts';
import { Fleet, projectName } from './fleet.ts';
import { moveOrigin } from './originMove.ts';
import { ProjectSetups, type SetupCheck } from './projectSetups.ts';
import { Registrations } from './registrations.ts';
import { beginRepository } from './repositories.ts';

/** What the sign-ins to code hosts tell the registry. */
export interface SignedInHosts {
  readonly knownHosts: () => readonly KnownForgeHost[];
  /** Renews the sign-in to a host where that is due, before git reaches the host. */
  readonly freshSignIn: (host: string) => Promise<unknown>;
}

export interface RepoRegistryOptions extends SignedInHosts {
  readonly repos: RepoStore;
  readonly tasks: Pick<TaskService, 'atomic' | 'projects'>;
  readonly settings: Pick<SettingsStore, 'get' | 'set'>;
  /** The app's own folder of projects. */
  readonly fleetDir: string;
  /** Where the tasks' working copies lie. */
  readonly worktreesDir: string;
  readonly emit: (event: ZwEvent) => void;
  readonly beforeDelivery: BeforeDelivery;
  /** How the app names the first commit of a project. */
  readonly namingRule?: () => NamingRule | null;
  readonly now: () => number;
  /** Ends clones when the app stops. */
  readonly signal: AbortSignal;
}

/** How changes go in from now on, and whether the repository gets another address. */
export interface DeliveryMove {
  readonly delivery: RepoView['delivery'];
  readonly isMoved: boolean;
}

/** Settles what is on its way before changes go elsewhere, or in another way. What it throws stops that. */
export type BeforeDelivery = (repo: RepoView, next: DeliveryMove) => Promise<void>;

const CHOSEN_FOLDER: Setting<string | null> = {
  key: 'projects-folder',
  schema: z.string().nullable(),
  fallback: null,
};

/**
 * The one record of the captain's repositories on this computer, and of the folder where new ones are made. Nothing here
 * deletes a folder or a file of theirs.
 */
export class RepoRegistry {
  readonly #options: RepoRegistryOptions;
  readonly #fleet: Fleet;
  readonly #registrations: Registrations;
  readonly #setups: ProjectSetups;
  readonly #namingRule: () => NamingRule | null;
  #addressed: (repoId: string) => void = () => {};

  constructor(options: RepoRegistryOptions) {
    this.#options = options;
    this.#namingRule = options.namingRule ?? (() => null);
    this.#fleet = new Fleet(options.fleetDir, () => this.list().map(({ name }) => name));
    this.#registrations = new Registrations(options);
    this.#setups = new ProjectSetups({
      fleet: this.#fleet,
      repos: () => this.list(),
      projectsFolder: () => this.projectsFolder().path,
      registrations: this.#registrations,
      signal: options.signal,
      knownHosts: options.knownHosts,
      freshSignIn: options.freshSignIn,
      namingRule: this.#namingRule,
    });
  }

  /** The kind of a host is known now, so its repositories can have pull requests. */
  knowHost(name: string): void {
    for (const { id, host, origin } of this.list()) {
      const known = this.#registrations.hostOf(origin);
      if (host?.name !== name || known?.kind === host.kind) continue;
      this.#options.emit(repoConfiguredEvent(this.#options.repos.update(id, { host: known })));
    }
  }

  /** Has somebody hear of each repository that was added or removed, or got another address. */
  followAddresses(addressed: (repoId: string) => void): void {
    this.#addressed = addressed;
  }

  /** Those added first come first. */
  list(): readonly RepoView[] {
    return this.#options.repos.list();
  }

  get(id: string): RepoView | undefined {
    return this.#options.repos.get(id);
  }

  /** As `get`, but refuses an unknown repository in words for a person. */
  mustGet(id: string): RepoView {
    const repo = this.get(id);
    if (repo === undefined) throw new Error(projectsGone());
    return repo;
  }

  /** A repository that can be changed, moved and removed, which the personal workspace can't. */
  changeable(id: string): RepoView {
    const repo = this.mustGet(id);
    if (repo.kind === 'personal') throw new Error(projectsPersonalFixed());
    return repo;
  }

  /** What a setup would do. It refuses as the setup would, and makes nothing. */
  check(spec: RepoSetupSpec): Promise<SetupCheck> {
    return this.#setups.check(spec);
  }

  async setup(spec: RepoSetupSpec): Promise<RepoSetupAnswer> {
    const answer = await this.#setups.setup(spec);
    if (answer.created) {
      this.#tell(answer.repo, spec.kind);
      this.#addressed(answer.repo.id);
    }
    return answer;
  }

  /** Deletes what is left of clones that ended with the app. */
  async clearCutOffClones(): Promise<void> {
    const places = new Set([this.projectsFolder().path, this.#fleet.root]);
    for (const place of places) await clearCutOffClones(place);
  }

  async configure(id: string, patch: Omit<RepoPatch, 'contributeTo'>): Promise<RepoView> {
    const { repos, tasks, now, emit } = this.#options;
    const { name: typed, origin, requireChecks, ...choices } = patch;
    const before = this.changeable(id);
    const name = typed === undefined ? before.name : projectName(typed);
    if (origin !== undefined) {
      refuseSignInIn(origin);
      if ((await unlessMissing(stat(before.path))) === undefined) {
        throw new Error(projectsNoFolder({ path: before.path }));
      }
    }
    const isMoved = origin !== undefined && withoutSignIn(origin) !== before.origin;
    const { delivery = before.delivery } = choices;
    if (isMoved || delivery !== before.delivery)
      await this.#options.beforeDelivery(before, { delivery, isMoved });
    if (name !== before.name) {
      await this.#fleet.rename(before.path, before.name, name);
      this.#options.repos.update(id, { name });
    }
    if (origin !== undefined && origin !== before.origin) await this.#giveOrigin(before, origin);
    const { noChecks = { at: now() } } = this.mustGet(id);
    const after = tasks.atomic(() => {
      const checks = requireChecks === undefined ? {} : { noChecks: requireChecks ? null : noChecks };
      const changed = repos.update(id, { ...choices, ...checks });
      tasks.projects.followRepos(changed.projectId);
      return changed;
    });
    emit(repoConfiguredEvent(after));
    return after;
  }

  /** A crewmate found that no checks run here. What the captain said of them before stays as they said it. */
  declareNoChecks(id: string, by: NonNullable<RepoView['noChecks']>['by']): void {
    const { repos, now, emit } = this.#options;
    if (this.mustGet(id).noChecks !== undefined) return;
    emit(repoConfiguredEvent(repos.update(id, { noChecks: { at: now(), by } })));
  }

  /** A check ran where none did before. */
  foundChecks(id: string): void {
    const { repos, emit } = this.#options;
    if (this.get(id)?.noChecks) emit(repoConfiguredEvent(repos.update(id, { noChecks: null })));
  }

  /** Forgets a repository and its name in the app's folder of projects. Its own folder stays as it is. */
  async unregister(id: string): Promise<void> {
    const repo = this.changeable(id);
    // Nobody would be left for what is still open of it on its host.
    await this.#options.beforeDelivery(repo, { delivery: 'local-only', isMoved: true });
    this.#registrations.remove(repo);
    await this.#fleet.leave(repo.name);
    this.#tell(repo, 'remove');
    this.#addressed(id);
  }

  projectsFolder(): ProjectsFolder {
    const chosen = this.#options.settings.get(CHOSEN_FOLDER);
    return { path: chosen ?? this.#fleet.root, custom: chosen !== null };
  }

  /** Has new projects made in this folder; null is the app's own again. */
  async setProjectsFolder(path: string | null): Promise<void> {
    const folder = path !== null && isAbsolute(path) ? await unlessMissing(realpath(path)) : undefined;
    const isFolder = folder !== undefined && (await stat(folder)).isDirectory();
    if (path !== null && !isFolder) throw new Error(projectsFolderWrong({ path }));
    const own = await unlessMissing(realpath(this.#fleet.root));
    this.#options.settings.set(CHOSEN_FOLDER, folder === undefined || folder === own ? null : folder);
  }

  /** Chooses the computer that a project's tasks run on; null is this one. */
  setRunsOn(id: string, computerId: string | null): RepoView {
    const { repos, emit } = this.#options;
    const { name, origin } = this.changeable(id);
    // Another computer gets the project from where it lives.
    if (computerId !== null && origin === null) throw new Error(projectsKeptHere({ name }));
    const changed = repos.update(id, { runsOn: computerId });
    emit(repoConfiguredEvent(changed));
    return changed;
  }

  /** Names a project of several repositories. One that has a single repository goes by that one's name. */
  async renameProject(
    id: string,
    typed: string,
  ): Promise<{ readonly id: string; readonly name: string; readonly was: string }> {
    const { repos, tasks, emit } = this.#options;
    const project = tasks.projects.get(id);
    const [first, ...more] = repos.ofProject(id);
    if (project === undefined || first === undefined) throw new Error(projectsGone());
    const was = project.name;
    if (more.length === 0) return { id, name: (await this.configure(first.id, { name: typed })).name, was };
    const name = projectName(typed);
    tasks.projects.rename(id, name);
    emit(repoConfiguredEvent(first));
    return { id, name, was };
  }

  /** The personal workspace, registered when it is first needed, together with its project. */
  async ensurePersonal(project: { readonly key?: string } = {}): Promise<RepoView> {
    const there = () => this.list().find(({ kind }) => kind === 'personal');
    const path = join(this.#fleet.root, PERSONAL_WORKSPACE_NAME);
    if (there() === undefined) {
      await mkdir(path, { recursive: true, mode: 0o700 });
      await beginRepository(path, this.#namingRule());
    }
    const personal = { kind: 'personal', autonomy: true, name: PERSONAL_WORKSPACE_NAME, path } as const;
    return there() ?? this.#registrations.add({ ...personal, origin: null }, project);
  }

  async #giveOrigin({ id, path, contribution: route }: RepoView, address: string): Promise<void> {
    await moveOrigin(path, address, this.#options.worktreesDir);
    const origin = withoutSignIn(address);
    const host = this.#registrations.hostOf(origin);
    // The same project in another spelling: its fork stays, and so does where pushes go.
    const kept = route && contributionOriginMatches(route.project, origin) ? route : null;
    if (kept?.fork && kept.destination) await setManagedOriginPush(path, forkAddress(kept.fork, origin));
    this.#options.repos.update(id, { origin, host, contribution: kept });
    this.#addressed(id);
  }

  #tell({ id, name, path }: RepoView, kind: string): void {
    const by = currentActor();
    const actor = by?.kind === 'captain' || by?.kind === 'steerwright' ? { actor: by.kind } : {};
    const panel = by?.kind === 'captain' && by.panel !== undefined ? { panel: by.panel } : {};
    this.#options.emit({ type: 'repo_setup', repoId: id, name, path, kind, ...actor, ...panel });
  }
}
