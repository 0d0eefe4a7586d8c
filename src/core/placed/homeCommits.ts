/*
 * Moves commits between this home and the computers where tasks run, as git bundles cut into
 * base64 pieces. Bringing asks for a bundle, writes it to a file here and fetches from that file
 * into a reference; sending reads a bundle made here and passes it on piece by piece. Bringing and
 * ending share a queue by task, as both fetch into its repository. Ending keeps a strict order:
 * the copy there is retired only after the commit it kept stands here.
 */
import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { WorkingCopyBase } from '../../shared/link/placedWork.ts';
import { BUNDLED_REF, type WorkOrderRequest, type WorkOrderResponse } from '../../shared/link/workOrders.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import { type AppPaths, crewmatePlacedDir } from '../common/paths.ts';
import { QueueOfOne, QueuesOfOne } from '../common/queueOfOne.ts';
import { DeviceOutOfReachError } from '../connection/workLink.ts';
import { WITHOUT_HOOKS } from '../git/appGit.ts';
import { defaultBranchOf } from '../git/defaultBranch.ts';
import { commitAt, git } from '../git/gitProcess.ts';
import { markTaskBranch } from '../git/taskRemotes.ts';
import { Bundles, writePiece } from '../helper/bundles.ts';
import type { HeldWork } from '../tasks/taskCopies.ts';
import type { TaskService } from '../tasks/taskService.ts';
import {
  type CheckedOut,
  keptRefFor,
  UnsavedCopyError,
  type WorkspaceService,
} from '../workspace/workspace.ts';
import type { WorkComputers } from './workComputers.ts';

export interface HomeCommitsHost {
  readonly computers: Pick<WorkComputers, 'ask'>;
  readonly tasks: Pick<TaskService, 'get' | 'placement'>;
  readonly workspace: Pick<WorkspaceService, 'dispatchBase' | 'removeTaskWorktree'>;
  readonly paths: AppPaths;
}

type PlacedTask = Pick<TaskRecord, 'branch' | 'deviceId' | 'id' | 'repoDir'>;
type Piece = WorkOrderResponse<'amx:working-copy:read'>;
type Read = Omit<WorkOrderRequest<'amx:working-copy:read'>[0], 'offset' | 'task'>;

/** The most that one task's commits may be. */
const MOST_BYTES = 4 * 1024 ** 3;
/**
 * Without these, a fetch would also write FETCH_HEAD, and could bring tags, go into submodules or
 * start maintenance in the person's repository.
 */
const QUIETLY = [
  '--quiet',
  '--no-write-fetch-head',
  '--no-auto-maintenance',
  '--no-tags',
  '--no-recurse-submodules',
];

/**
 * Brings home what crewmates commit on other computers, so that everything here reads a task's branch as if it had been made here.
 * Nothing is written but the task's branch and the reference that keeps its work.
 */
export class HomeCommits {
  readonly #host: HomeCommitsHost;
  /**
   * Two brings of one task would write the same `branch.bundle`, and the first to finish would
   * remove it under the other.
   */
  readonly #queues = new QueuesOfOne<string>();
  /**
   * `send` makes new `Bundles` for each call, so the queue has to live here for sends of different
   * tasks to share it.
   */
  readonly #bundling = new QueueOfOne();

  constructor(host: HomeCommitsHost) {
    this.#host = host;
  }

  /** Has the task's branch stand here where it stands there; answers its commit, or null for a task without one. */
  bring({ id }: Pick<TaskRecord, 'id'>): Promise<string | null> {
    return this.#queues.run(id, () => this.#bring(id));
  }

  async checkedOut(task: PlacedTask): Promise<CheckedOut> {
    const { checkedOut } = await this.#status(task);
    if (checkedOut === null) throw new Error('The task has no working copy on its computer any more.');
    // Whoever asks looks the commit up here.
    await this.bring(task);
    return { head: checkedOut.head, branch: checkedOut.branch };
  }

  /** What the copy there holds beyond the project; null where nobody can say. */
  async heldWork(task: PlacedTask): Promise<HeldWork> {
    try {
      const { checkedOut } = await this.#status(task);
      // No copy there gives undefined. It must stay apart from null, which says that the question
      // itself failed.
      return checkedOut
        ? { dirty: checkedOut.dirty, unlandedCommits: checkedOut.unlandedCommits }
        : undefined;
    } catch {
      return null;
    }
  }

  /**
   * Ends the task on its computer, and takes its copy there away once all its work is here. Rejects while that can't be: the copy stays.
   */
  end(task: TaskRecord, { keepBranch = false }: { readonly keepBranch?: boolean } = {}): Promise<void> {
    return this.#queues.run(task.id, () => this.#end(task, keepBranch));
  }

  async #end(task: TaskRecord, keepBranch: boolean): Promise<void> {
    const { computers, workspace } = this.#host;
    const { id, branch, repoDir, startedAt } = task;
    const deviceId = computerOf(task);
    try {
      // The session is closed before the copy is asked what it keeps, so that work done up to the
      // close is counted in.
      const asked = { orderId: randomUUID(), task: id };
      await computers.ask(deviceId, 'amx:session:close', {
        ...asked,
        ...(startedAt !== null && { startedAt }),
      });
      const { kept } = await computers.ask(deviceId, 'amx:working-copy:keep', { task: id });
      if (kept !== null) {
        // A task without a repository here has nowhere to fetch to. If its copy kept work, null
        // differs from `kept`, and the end is refused with the copy still in place.
        const here = repoDir === '' ? null : await this.#fetch(task, { of: 'kept' }, keptRefFor(id));
        if (here !== kept) throw new Error('its work has not all arrived');
      }
      await computers.ask(deviceId, 'amx:working-copy:retire', { task: id, kept });
    } catch (error) {
      const isAway = error instanceof DeviceOutOfReachError;
      throw new UnsavedCopyError(id, isAway ? 'it lies on another computer, which is out of reach' : error);
    }
    // This is reached only once the copy there is retired. It stands outside the `try`, so a
    // failure to clean up here isn't told as work left unsaved.
    if (repoDir !== '') {
      await workspace.removeTaskWorktree({ taskId: id, cwd: '', branch, repoDir }, { keepBranch });
    }
  }

  /** Brings a commit of this home's to a computer, which may not have it from the project's origin. */
  async send(deviceId: string, task: string, repoDir: string, headSha: string): Promise<WorkingCopyBase> {
    const { computers, paths } = this.#host;
    const folder = join(crewmatePlacedDir(paths, task), 'bundles');
    const bundles = new Bundles(folder, this.#bundling);
    const { fetched } = await defaultBranchOf(repoDir);
    const without = fetched === null ? [] : [fetched];
    try {
      // The size is unknown until the first piece is read, so it starts at 1 to let the loop
      // begin. A bundle of 2500 bytes in pieces of 1000 is sent at offsets 0, 1000 and 2000; then
      // the offset is 2500 and the loop ends.
      for (let offset = 0, size = 1; offset < size; ) {
        const piece = await bundles.read({ task, repoDir, head: headSha, without }, offset);
        size = piece.size;
        if (size === 0) break;
        const { data } = piece;
        await computers.ask(deviceId, 'amx:working-copy:bring', { task, offset, size, data });
        // Offsets count decoded bytes. Base64 spends four characters on three bytes, so the length
        // of the text would skip ahead.
        offset += Buffer.from(data, 'base64').length;
      }
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
    return { headSha };
  }

  async #bring(taskId: string): Promise<string | null> {
    const task = this.#host.tasks.get(taskId);
    if (!task || task.deviceId === null || task.branch === '' || task.repoDir === '') return null;
    const ref = `refs/heads/${task.branch}`;
    const before = await commitAt(task.repoDir, ref);
    const head = await this.#fetch(task, { of: 'branch' }, ref);
    if (head !== null && head !== before) {
      // Only a branch that is new here gets the mark, and a head that hasn't moved isn't written
      // down again.
      if (before === null) await markTaskBranch(task.repoDir, task.branch, taskId);
      this.#host.tasks.placement.setHomeCopy(taskId, head);
    }
    return head;
  }

  /** Has a reference here stand at the task's work there. A home that hasn't fetched lately lacks what that rests on. */
  async #fetch(task: TaskRecord, asked: Read, ref: string): Promise<string | null> {
    const { repoDir } = task;
    const before = await commitAt(repoDir, ref);
    const has = before === null ? {} : { has: [before] };
    // The ways go from least to most data: what is missing from the commit here, the same once the
    // project has been refreshed, and last a bundle that rests on nothing here.
    const ways = [
      () => this.#read(task, { ...asked, ...has }, ref),
      async () => {
        await this.#host.workspace.dispatchBase(repoDir);
        return this.#read(task, { ...asked, ...has }, ref);
      },
      () => this.#read(task, { ...asked, whole: true }, ref),
    ];
    for (const [place, way] of ways.entries()) {
      try {
        // The `await` matters: without it a rejection would pass by this `catch`, and the next way
        // would not be tried.
        return await way();
      } catch (error) {
        // A computer out of reach would fail the other ways too, so it ends the attempt at once.
        // Other errors are dropped until the last way, whose error is thrown.
        if (error instanceof DeviceOutOfReachError || place === ways.length - 1) throw error;
      }
    }
    // Not reached, since the last way returns or throws; the type checker can't tell.
    return null;
  }

  async #read(task: TaskRecord, asked: Read, ref: string): Promise<string | null> {
    const { id, repoDir } = task;
    const path = join(crewmatePlacedDir(this.#host.paths, id), `${asked.of}.bundle`);
    const first = await this.#piece(task, asked, 0);
    const { head, size } = first;
    if (head === null) return null;
    // Size 0 with a head means there is nothing to carry, so the commit has to be here already. If
    // it isn't, the error lets `#fetch` try its next way.
    if (size === 0) {
      if ((await commitAt(repoDir, ref)) === head) return head;
      if ((await commitAt(repoDir, head)) === null) throw new Error(`This computer lacks ${head}.`);
      await this.#point(repoDir, ref, head);
      return head;
    }
    if (size > MOST_BYTES) throw new Error('The commits of the task are too large to be brought here.');
    try {
      // Later pieces are asked for by the head of the first. A branch that moves meanwhile would
      // otherwise give pieces of two different bundles.
      for (let piece = first, offset = 0; ; piece = await this.#piece(task, { ...asked, head }, offset)) {
        const length = Buffer.byteLength(piece.data, 'base64');
        // A changed size means another bundle, and an empty piece would leave the offset where it
        // is and the loop without an end.
        if (piece.size !== size || length === 0)
          throw new Error('The commits of the task came in part only.');
        await writePiece(path, offset, piece.data);
        offset += length;
        if (offset >= size) break;
      }
      const checked = ['-c', 'fetch.fsckObjects=true', 'fetch', ...QUIETLY];
      // The `+` lets the reference move to a commit that doesn't follow from the old one, such as
      // after a rebase there. The fsck setting has git check the objects as they come in.
      await git(repoDir, [...WITHOUT_HOOKS, ...checked, path, `+${BUNDLED_REF}:${ref}`]);
    } finally {
      await rm(path, { force: true });
    }
    // The answer is what the reference holds after the fetch, not what the other computer
    // announced, so `#end` compares with what is really here.
    return commitAt(repoDir, ref);
  }

  /** Git itself refuses to move a branch that somebody has checked out. */
  async #point(repoDir: string, ref: string, head: string): Promise<void> {
    const branch = /^refs\/heads\/(.+)$/.exec(ref)?.[1];
    // `refs/heads/fix` becomes `fix` and moves through `git branch -f`, which keeps git's check
    // for checked-out branches. `update-ref` has no such check and serves references outside
    // `refs/heads/`.
    const move =
      branch === undefined ? ['update-ref', ref, head] : ['branch', '--no-track', '-f', branch, head];
    await git(repoDir, [...WITHOUT_HOOKS, ...move]);
  }

  #piece(task: PlacedTask, asked: Read, offset: number): Promise<Piece> {
    const { computers } = this.#host;
    return computers.ask(computerOf(task), 'amx:working-copy:read', { ...asked, task: task.id, offset });
  }

  #status(task: PlacedTask): Promise<WorkOrderResponse<'amx:working-copy:status'>> {
    return this.#host.computers.ask(computerOf(task), 'amx:working-copy:status', { task: task.id });
  }
}

function computerOf({ deviceId }: Pick<TaskRecord, 'deviceId'>): string {
  if (deviceId === null) throw new Error('The task runs on this computer.');
  return deviceId;
}
