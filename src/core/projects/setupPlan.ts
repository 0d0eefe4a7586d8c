import { lstat, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path';
import type { KnownForgeHost } from '../../shared/forge/forgeKinds.ts';
import {
  projectsAlreadyInFleet,
  projectsFolderExists,
  projectsFolderGone,
  projectsNoFolder,
} from '../../shared/i18n/messages.ts';
import type { RepoSetupSpec, RepoView } from '../../shared/records/repo.ts';
import { PERSONAL_WORKSPACE_NAME } from '../common/paths.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { addressKey, refuseSignInIn, repositoryName } from './address.ts';
import { type Fleet, firstName, projectName } from './fleet.ts';
import { cameFrom, isRepository, originOf } from './repositories.ts';

/** A project that is still to be made or taken. */
export interface NewProject {
  readonly existing?: undefined;
  readonly name: string;
  /** Its folder: there already where one is adopted or taken back. */
  readonly path: string;
  readonly origin: string | null;
  /** The folder that a removed project had left. */
  readonly leftFolder?: string;
}

/** What a setup will do, decided before anything is made. */
export type SetupPlan = { readonly existing: RepoView } | NewProject;

export interface SetupPlansOptions {
  readonly fleet: Fleet;
  readonly repos: () => readonly RepoView[];
  readonly projectsFolder: () => string;
  readonly knownHosts: () => readonly KnownForgeHost[];
}

type Spec<Kind extends RepoSetupSpec['kind']> = Extract<RepoSetupSpec, { kind: Kind }>;

/** Chooses a project's folder and name, or says why it can't be set up. */
export class SetupPlans {
  readonly #options: SetupPlansOptions;

  constructor(options: SetupPlansOptions) {
    this.#options = options;
  }

  of(spec: RepoSetupSpec): Promise<SetupPlan> {
    switch (spec.kind) {
      case 'adopt':
        return this.#adopt(spec);
      case 'clone':
        return this.#clone(spec);
      case 'init':
        return this.#init(spec);
    }
  }

  async #adopt({ path: given, name }: Spec<'adopt'>): Promise<SetupPlan> {
    const { fleet } = this.#options;
    // A folder's own name can end in a space, and a typed path in one too many.
    const isPath = isAbsolute(given) && (await isThere(given));
    const typed = isPath ? given : given.trim().replace(/^~(?=$|[/\\])/, homedir());
    if (await fleet.holdsAsName(typed)) throw new Error(projectsAlreadyInFleet({ path: given }));
    const folder = isAbsolute(typed) ? await unlessMissing(realpath(typed)) : undefined;
    if (folder === undefined || !(await stat(folder)).isDirectory()) {
      throw new Error(projectsNoFolder({ path: given }));
    }
    const root = (await unlessMissing(realpath(fleet.root))) ?? fleet.root;
    const personal = join(root, PERSONAL_WORKSPACE_NAME);
    const held = await this.#heldFolders();
    const existing = held.get(folder);
    if (existing?.kind === 'project') return { existing };
    if ([...held.keys(), personal].some((other) => isWithin(other, folder))) {
      throw new Error(projectsAlreadyInFleet({ path: given }));
    }
    const origin = (await isRepository(folder)) ? await originOf(folder) : null;
    const wanted = name === undefined ? basename(folder) : projectName(name);
    if (dirname(folder) !== root) return { name: await this.#freeName(wanted, folder), path: folder, origin };
    const leftFolder = join(fleet.root, basename(folder));
    return { name: await this.#freeName(wanted, leftFolder), path: leftFolder, origin, leftFolder };
  }

  async #clone({ origin: typed, name }: Spec<'clone'>): Promise<SetupPlan> {
    const origin = typed.trim();
    refuseSignInIn(origin);
    const known = this.#options.knownHosts();
    const key = addressKey(origin, known);
    const isSame = (other: string) => addressKey(other, known) === key;
    const existing = this.#options.repos().find((repo) => repo.origin !== null && isSame(repo.origin));
    if (existing) return { existing };
    const place = await this.#place();
    const wanted = projectName(name ?? repositoryName(origin));
    const left = await this.#leftFolder(wanted, isSame);
    if (left !== undefined) {
      return { name: await this.#freeName(basename(left), left), path: left, origin, leftFolder: left };
    }
    const free = await firstName(
      wanted,
      async (next) => (await this.#options.fleet.isFree(next)) && !(await isThere(join(place, next))),
    );
    return { name: free, path: join(place, free), origin };
  }

  async #init({ name: typed }: Spec<'init'>): Promise<SetupPlan> {
    const name = projectName(typed);
    const path = join(await this.#place(), name);
    await this.#options.fleet.refuseTaken(name);
    if (await isThere(path)) throw new Error(projectsFolderExists({ path }));
    return { name, path, origin: null };
  }

  /** Where new projects are made. A chosen folder that is gone is never made anew: its disk may only be away. */
  async #place(): Promise<string> {
    const path = this.#options.projectsFolder();
    if (path === this.#options.fleet.root) return path;
    if (!(await unlessMissing(stat(path)))?.isDirectory()) throw new Error(projectsFolderGone({ path }));
    return path;
  }

  /** The first folder that a removed project of the same address left, among those of this name and its followers. */
  async #leftFolder(wanted: string, isSame: (origin: string) => boolean): Promise<string | undefined> {
    const { fleet, projectsFolder } = this.#options;
    const places = new Set([projectsFolder(), fleet.root]);
    const held = await this.#heldFolders();
    let found: string | undefined;
    await firstName(wanted, async (name) => {
      const paths = [...places].map((place) => join(place, name));
      const entries = await Promise.all(paths.map((path) => unlessMissing(lstat(path))));
      for (const [index, path] of paths.entries()) {
        if (!entries[index]?.isDirectory() || held.has(await realpath(path))) continue;
        if (await cameFrom(path, isSame)) found ??= path;
      }
      // Behind a name that nobody has, none was given either.
      return found !== undefined || entries.every((entry) => entry === undefined);
    });
    return found;
  }

  /** A name for a project in a folder that is there: the folder's own entry is no other project's. */
  async #freeName(wanted: string, folder: string): Promise<string> {
    const { fleet, repos } = this.#options;
    const isOwn = (name: string) =>
      join(fleet.root, name) === folder && !repos().some((repo) => repo.name === name);
    return firstName(wanted, async (name) => isOwn(name) || fleet.isFree(name));
  }

  async #heldFolders(): Promise<ReadonlyMap<string, RepoView>> {
    const folders = this.#options.repos().map(async (repo) => {
      return [(await unlessMissing(realpath(repo.path))) ?? repo.path, repo] as const;
    });
    return new Map(await Promise.all(folders));
  }
}

async function isThere(path: string): Promise<boolean> {
  return (await unlessMissing(lstat(path))) !== undefined;
}

/** Whether a folder is another one or lies in it. */
function isWithin(outer: string, folder: string): boolean {
  const way = relative(outer, folder);
  return way === '' || (way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way));
}
