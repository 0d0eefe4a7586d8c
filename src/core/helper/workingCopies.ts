import { existsSync } from 'node:fs';
import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { givenFields } from '../../shared/common/givenFields.ts';
import type { PlacedProject } from '../../shared/link/placedSession.ts';
import { placedTaskFolders, type WorkingCopyBase } from '../../shared/link/placedWork.ts';
import type { WorkOrderRequest, WorkOrderResponse } from '../../shared/link/workOrders.ts';
import { pathSegment } from '../common/pathSegment.ts';
import { singleFlight } from '../common/singleFlight.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { WITHOUT_HOOKS } from '../git/appGit.ts';
import { cloneInto } from '../git/clone.ts';
import { defaultBranchOf } from '../git/defaultBranch.ts';
import { commitAt, git, gitFields, gitFound, gitSays } from '../git/gitProcess.ts';
import { settingsIn, valuesOf } from '../git/repoConfig.ts';
import { taskBranches } from '../workspace/copyPlaces.ts';
import {
  keptRefFor,
  type TaskCopy,
  type TaskCopyRequest,
  type TaskWorkspace,
  type WorkspaceService,
} from '../workspace/workspace.ts';
import { Bundles } from './bundles.ts';
import { requireOwnHost } from './pushAddress.ts';
import type { WorkFolder } from './workFolder.ts';

type Answer<Order extends 'status' | 'revision' | 'read'> = WorkOrderResponse<`amx:working-copy:${Order}`>;
type Asked<Order extends 'revision' | 'read'> = Omit<
  WorkOrderRequest<`amx:working-copy:${Order}`>[0],
  'task'
>;

export interface CopyWanted {
  /** None for work without a project. */
  readonly project: PlacedProject | null;
  readonly branch: string;
  readonly base?: WorkingCopyBase | undefined;
}

export interface WorkingCopiesOptions {
  readonly folder: Pick<WorkFolder, 'bundles' | 'defaultWorkspaceDir' | 'repos' | 'tasks' | 'worktreesDir'>;
  readonly workspace: WorkspaceService;
  readonly closing: AbortSignal;
}

/** What the home has brought for a task, or what it started at: all of that is the home's already. */
const sourceRefFor = (task: string) => `refs/ambrovex/sources/${task}`;

/**
 * The working copies that tasks of another computer have here, each cut from this computer's own clone of its project. The home reads
 * them by its orders alone, and gets commits as bundles.
 */
export class WorkingCopies {
  readonly worktreesDir: string;
  readonly #options: WorkingCopiesOptions;
  readonly #bundles: Bundles;
  readonly #clone: (origin: string) => Promise<string>;

  constructor(options: WorkingCopiesOptions) {
    this.#options = options;
    this.worktreesDir = options.folder.worktreesDir;
    this.#bundles = new Bundles(options.folder.bundles);
    this.#clone = singleFlight((origin) => this.#cloneOf(origin));
  }

  dir(task: string): string {
    return placedTaskFolders(this.#options.folder.tasks, task, this.worktreesDir).work;
  }

  has(task: string): boolean {
    return existsSync(this.dir(task));
  }

  /** Makes the task's working copy, or finds it as it stands. A project that can't be cloned leaves nothing. */
  async prepare(task: string, { project, branch, base }: CopyWanted): Promise<TaskWorkspace> {
    const { workspace } = this.#options;
    this.dir(task);
    if (project?.pushOrigin !== undefined) requireOwnHost(project.origin, project.pushOrigin);
    const repoDir = project ? await this.#clone(project.origin) : await workspace.ensureDefaultRepo();
    const start = base && (await this.#startAt(task, repoDir, base));
    return workspace.createTaskWorktree(task, {
      ...{ repoDir, branch },
      ...(start && { base: start }),
      ...(project && { origin: givenFields({ url: project.origin, pushUrl: project.pushOrigin }) }),
    });
  }

  async status(task: string): Promise<Answer<'status'>> {
    const copy = await this.#copyOf(task);
    if (!copy) return { present: false, origin: null, checkedOut: null };
    const { workspace } = this.#options;
    const [at, work] = await Promise.all([workspace.checkedOut(copy.cwd), workspace.taskWorkStatus(copy)]);
    if (!at || !work) throw unreadable(copy.cwd);
    const own = await this.#ownCommits(copy, [at.head]);
    return {
      present: true,
      origin: await originOf(copy.repoDir),
      checkedOut: {
        ...at,
        dirty: work.dirty,
        unlandedCommits: own,
        renamedFrom: at.branch === null ? [] : [...(await earlierNames(copy.repoDir, at.branch))],
      },
    };
  }

  async revision(task: string, { head, builtOn }: Asked<'revision'>): Promise<Answer<'revision'>> {
    const { cwd, repoDir, branch } = await this.#mustHave(task);
    const headSha = await commitAt(cwd, head ?? `refs/heads/${branch}`);
    if (headSha === null) throw new Error(`The working copy of task ${task} doesn't hold ${head ?? branch}.`);
    const isBuiltOn =
      builtOn !== undefined &&
      (await commitAt(cwd, builtOn)) !== null &&
      (await gitSays(cwd, ['merge-base', '--is-ancestor', builtOn, headSha]));
    const base = isBuiltOn ? builtOn : await this.#startOf(task, repoDir, headSha);
    const counted = await gitFields(cwd, ['diff', '--numstat', '--no-renames', '-z', base, headSha]);
    const lines = counted.map((line) => {
      const [added = '', deleted = '', path = ''] = line.split('\t');
      return { added: Number(added) || 0, deleted: Number(deleted) || 0, path };
    });
    return {
      headSha,
      changedFiles: lines.map(({ path }) => path),
      changeLines: {
        base,
        added: lines.reduce((sum, { added }) => sum + added, 0),
        deleted: lines.reduce((sum, { deleted }) => sum + deleted, 0),
      },
      ...(isBuiltOn && { builtOn }),
    };
  }

  /** Saves what the copy holds that its home may lack; null where there is nothing. */
  async keep(task: string): Promise<string | null> {
    const copy = await this.#copyOf(task);
    if (!copy) return null;
    const { workspace } = this.#options;
    const { checkedOut } = await this.status(task);
    if (!checkedOut) throw unreadable(copy.cwd);
    const { repoDir } = copy;
    const branches = await taskBranches(repoDir, task);
    const hasOwn = (await this.#ownCommits(copy, [checkedOut.head, ...branches.values()])) > 0;
    if (!checkedOut.dirty && !hasOwn) return null;
    const kept = await workspace.keepTaskWork(copy);
    if (kept !== null || !hasOwn) return kept;
    // All of it was merged into this clone's own default branch, which nobody at home has.
    const { local } = await defaultBranchOf(repoDir);
    const holding = local ?? checkedOut.head;
    await git(repoDir, [...WITHOUT_HOOKS, 'update-ref', keptRefFor(task), holding]);
    return holding;
  }

  /** Takes the copy away, if the home has all that it holds. */
  async retire(task: string, kept: string | null): Promise<void> {
    const copy = await this.#copyOf(task);
    if (!copy) return;
    if ((await this.keep(task)) !== kept) {
      throw new Error(`The working copy of task ${task} holds work that its home doesn't have yet.`);
    }
    await this.#options.workspace.removeTaskWorktree(copy);
    await this.#bundles.forget(task);
  }

  /** A piece of the bundle with the task's own commits. */
  async read(task: string, asked: Asked<'read'>): Promise<Answer<'read'>> {
    const copy = await this.#copyOf(task);
    if (!copy) return { head: null, size: 0, data: '' };
    const { repoDir, branch } = copy;
    const found =
      asked.of === 'kept'
        ? await this.#options.workspace.keptHead(repoDir, task)
        : await commitAt(repoDir, `refs/heads/${branch}`);
    const head = asked.head ?? found;
    // Most turns commit nothing, and each ends with this question.
    const isKnown = head === null || (!asked.whole && asked.has?.includes(head));
    if (isKnown) return { head, size: 0, data: '' };
    const { fetched } = await defaultBranchOf(repoDir);
    const known = [...(fetched === null ? [] : [fetched]), sourceRefFor(task), ...(asked.has ?? [])];
    const without = asked.whole ? [] : known;
    return { head, ...(await this.#bundles.read({ task, repoDir, head, without }, asked.offset)) };
  }

  /** Takes a piece of the commits that the task's copy begins at. */
  async bring(task: string, piece: { readonly offset: number; readonly data: string }): Promise<void> {
    this.dir(task);
    await this.#bundles.take(task, piece);
  }

  poolSettled(): Promise<void> {
    return this.#options.workspace.poolSettled();
  }

  /** Nothing where there is no copy; throws for a folder in its place that can't be read as one. */
  async #copyOf(task: string): Promise<TaskCopy | undefined> {
    const cwd = this.dir(task);
    const copy = await this.#options.workspace.findTaskWorktree(task);
    if (copy && (await commitAt(cwd, 'HEAD').catch(() => null)) !== null) return copy;
    if (copy || ((await unlessMissing(readdir(cwd))) ?? []).length > 0) throw unreadable(cwd);
    return undefined;
  }

  async #mustHave(task: string): Promise<TaskCopy> {
    const copy = await this.#copyOf(task);
    if (!copy) throw new Error(`Task ${task} has no working copy on this computer.`);
    return copy;
  }

  /** The clone of a project is named by its origin: a project that moves gets another one. */
  async #cloneOf(origin: string): Promise<string> {
    const { repos } = this.#options.folder;
    const folder = join(repos, pathSegment(origin));
    if (existsSync(folder)) {
      if ((await originOf(folder)) === origin) return folder;
      throw new Error("This computer's clone of the project names another origin.");
    }
    await mkdir(repos, { recursive: true, mode: 0o700 });
    await cloneInto(folder, origin, this.#options.closing);
    return folder;
  }

  /**
   * The commit that a copy is to be put at, which the home has as well; nothing for a copy that was put there before and has gone on
   * since.
   */
  async #startAt(
    task: string,
    repoDir: string,
    { headSha, previousHead }: WorkingCopyBase,
  ): Promise<NonNullable<TaskCopyRequest['base']> | undefined> {
    const [source, brought] = [sourceRefFor(task), `refs/ambrovex/brought/${task}`];
    await this.#bundles.unpack(task, repoDir, brought);
    if ((await commitAt(repoDir, headSha)) === null) {
      throw new Error(`This computer doesn't have the commit ${headSha} yet, at which the work begins.`);
    }
    const before = await commitAt(repoDir, source);
    await git(repoDir, ['update-ref', source, headSha]);
    await git(repoDir, ['update-ref', '-d', brought]);
    return before === headSha && this.has(task) ? undefined : givenFields({ headSha, previousHead });
  }

  /** How many commits beneath these heads neither the project's origin nor the home had. A branch of this clone's own tells nothing. */
  async #ownCommits({ taskId, repoDir }: TaskCopy, heads: readonly string[]): Promise<number> {
    const { fetched, local } = await defaultBranchOf(repoDir);
    const source = await commitAt(repoDir, sourceRefFor(taskId));
    const landed = [fetched, source].filter((commit) => commit !== null);
    const known = (landed.length > 0 || local === null ? landed : [local]).map((commit) => `^${commit}`);
    return Number(await git(repoDir, ['rev-list', '--count', ...heads, ...known]));
  }

  /** Where a version left what the home had; the empty tree where it never met that. */
  async #startOf(task: string, repoDir: string, head: string): Promise<string> {
    const { fetched, local } = await defaultBranchOf(repoDir);
    const source = await commitAt(repoDir, sourceRefFor(task));
    const landed = [fetched ?? local, source].filter((commit) => commit !== null);
    const met = landed.length === 0 ? null : await gitFound(repoDir, ['merge-base', head, ...landed]);
    if (met === null) throw new Error(`${head} has nothing in common with the project.`);
    return met;
  }
}

function unreadable(folder: string): Error {
  return new Error(`This computer cannot read the work history of ${folder}, so nothing there was touched.`);
}

/** The address that the clone itself names, whatever the person's settings make of it. Null for one that names none. */
async function originOf(repoDir: string): Promise<string | null> {
  return valuesOf(await settingsIn(join(repoDir, '.git', 'config')), 'remote.origin.url')[0] ?? null;
}

/** The names that a branch had, the oldest first, as its own log tells them. */
async function earlierNames(repoDir: string, branch: string): Promise<readonly string[]> {
  const log = await gitFound(repoDir, [
    'log',
    '--walk-reflogs',
    '--format=%gs',
    `refs/heads/${branch}`,
    '--',
  ]);
  const renames = (log ?? '').split('\n').flatMap((line) => {
    const [, from] = /^Branch: renamed refs\/heads\/(.+) to refs\/heads\/.+$/.exec(line) ?? [];
    return from === undefined ? [] : from;
  });
  return renames.toReversed();
}
