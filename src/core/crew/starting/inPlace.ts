import { existsSync } from 'node:fs';
import type { RepoView } from '../../../shared/records/repo.ts';
import { type TaskRecord, taskHandle, titleAndKey } from '../../../shared/records/task.ts';
import { QueueOfOne } from '../../common/queueOfOne.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { pullToClose } from '../../tasks/workInPlace.ts';
import type { PlannedWork } from '../../tools/taskToolDelegate.ts';
import type { WorkspaceService } from '../../workspace/workspace.ts';
import { foundFolderWords } from '../brief/repairOpening.ts';

/** What came upon a folder that can't be worked with. */
export type FolderNoticed = 'start' | 'branch-home' | 'land' | 'app-start';

/** What is known of what a task is to repair; kept on the task's shape as `in_place`. */
export interface FolderFacts {
  readonly cause: 'missing' | 'fetch-failed' | 'pull-open';
  readonly noticed: FolderNoticed | 'close';
  /** The task that noticed it: its key, and its id. */
  readonly after?: string;
  readonly after_id?: string;
  /** The pull request that was left open, where it is that and no folder. */
  readonly pull?: { readonly number: number; readonly label: string };
}

/** A pull request that could not be closed with its task. */
export interface LeftPull {
  readonly number: number;
  readonly label: string;
  readonly place: string;
}

const PULL_REPAIR_TITLE = 'Close the pull request';

export interface InPlaceWorkHost {
  readonly tasks: Pick<TaskService, 'listLive'>;
  readonly repos: {
    get(repoId: string): RepoView | undefined;
    list(): readonly RepoView[];
  };
  readonly workspace: Pick<WorkspaceService, 'dispatchBase'>;
  readonly plan: (work: PlannedWork) => Promise<TaskRecord>;
}

/** What git and code hosts say of a repository that isn't there. All else, such as an outage, passes by itself. */
const NO_REPOSITORY =
  /repository\b.*\bnot found|not appear to be a git repository|repository '.*' does not exist|could not be found|returned error: 404/i;
/** A missing sign-in has a card of its own, which the next start of a task raises. */
const WANTS_SIGN_IN =
  /could not read (?:Username|Password)|Authentication failed|returned error: 40[13]|Permission denied|Access denied/i;

/**
 * Work in the folder where the captain keeps a project, not in a copy of it. Whoever finds that such a folder can't be
 * worked with has it repaired by a crewmate; the app itself changes nothing there.
 */
export class InPlaceWork {
  readonly #host: InPlaceWorkHost;
  /** Whoever comes upon the same folder meanwhile finds the repair that is being filed. */
  readonly #filings = new QueueOfOne();

  constructor(host: InPlaceWorkHost) {
    this.#host = host;
  }

  /**
   * Reads where each project lives. One that isn't there any more is a repair in the backlog, since nobody waits for it; a folder that is
   * missing is left to the work that needs it.
   */
  async checkFoldersAtStart(isClosing: () => boolean = () => false): Promise<void> {
    for (const { id, origin, path, kind } of this.#host.repos.list()) {
      if (origin === null || kind === 'personal' || !existsSync(path)) continue;
      // A read that can't run at all, as without git, says nothing of the folder.
      const read = await this.#host.workspace.dispatchBase(path).catch(() => undefined);
      if (isClosing()) return;
      if (read?.fetch !== 'failed') continue;
      const { message } = read.reason;
      if (!NO_REPOSITORY.test(message) || WANTS_SIGN_IN.test(message)) continue;
      await this.#repair(id, { cause: 'fetch-failed', noticed: 'app-start' }).catch((error: unknown) => {
        console.error(`[crew] No repair could be filed for ${path}:`, error);
      });
    }
  }

  /** Has a missing folder brought back; answers why whatever needed it can't go on. */
  async folderMissing(repoId: string, noticed: FolderNoticed, task?: TaskRecord): Promise<string> {
    const { path = '' } = this.#host.repos.get(repoId) ?? {};
    const after = task && { after: taskHandle(task), after_id: task.id };
    const repair = await this.#repair(repoId, { cause: 'missing', noticed, ...after });
    const missing = `Your project's folder ${path} is missing, so`;
    const what = {
      start: `${task ? titleAndKey(task) : 'work there'} can't start.`,
      'branch-home': `${task ? `the branch of ${titleAndKey(task)}` : 'no branch'} can't come there.`,
      land: 'nothing can be merged into it.',
      'app-start': 'it could not be read.',
    }[noticed];
    return noticed === 'land'
      ? `${missing} ${what}`
      : `${missing} ${what} ${titleAndKey(repair)} is to bring it back.`;
  }

  /** Has the pull request closed that a task left open when it ended. One task does that, however often it is asked for. */
  closePull(task: TaskRecord, { number, label, place }: LeftPull): Promise<TaskRecord> {
    const { tasks, plan } = this.#host;
    const { repoId } = task;
    return this.#filings.run(async () => {
      const standing = tasks
        .listLive()
        .find((live) => live.repoId === repoId && pullToClose(live) === number);
      if (standing) return standing;
      const after = taskHandle(task);
      const facts: FolderFacts = {
        ...{ cause: 'pull-open', noticed: 'close', after, after_id: task.id },
        pull: { number, label },
      };
      return plan({
        title: PULL_REPAIR_TITLE,
        ...(repoId !== null && { repoId }),
        intent: { userWords: '', goal: leftOpenWords(after, label, place) },
        shape: { in_place: { ...facts }, deliverable: 'operation' },
        startPolicy: 'when-ready',
      });
    });
  }

  /** One repair at a time for each folder. One that the captain has closed stands in no other's way. */
  #repair(repoId: string, facts: FolderFacts): Promise<TaskRecord> {
    return this.#filings.run(() => this.#standingRepair(repoId, facts));
  }

  async #standingRepair(repoId: string, facts: FolderFacts): Promise<TaskRecord> {
    const { tasks, repos, plan } = this.#host;
    const standing = tasks
      .listLive()
      .find((task) => task.repoId === repoId && task.shape?.in_place && pullToClose(task) === undefined);
    if (standing) return standing;
    const { name = '', path = '', origin = null } = repos.get(repoId) ?? {};
    const isMissing = facts.cause === 'missing';
    const found = foundFolderWords({ noticed: facts.noticed, task: facts.after });
    return plan({
      title: isMissing ? `Bring back the folder of ${name}` : `Reach the place where ${name} lives`,
      repoId,
      intent: { userWords: '', goal: `${found}, ${isMissing ? goneWords(path, origin) : unreadWords(path)}` },
      shape: { in_place: { ...facts }, deliverable: 'operation' },
      startPolicy: facts.noticed === 'app-start' ? 'on-request' : 'when-ready',
    });
  }
}

function goneWords(path: string, origin: string | null): string {
  const source = origin === null ? 'It lives nowhere else.' : `It also lives at ${origin}.`;
  return `the project's folder ${path} was missing. ${source} Find out what became of it: renamed, moved, on a disk that isn't connected, or deleted. Bring it back to that very path without deleting or overwriting anything. Where that is for the user to decide, ask them.`;
}

function unreadWords(path: string): string {
  return `git could not read the origin of ${path}. Find out why, and put right what can be put right without changing the user's branches, commits or uncommitted files. Where the project has moved or is gone, ask the user.`;
}

function leftOpenWords(after: string, label: string, place: string): string {
  return `${after} has ended without a merge, and the app could not close its pull request ${label} on ${place}. Close it there, unless it is merged or closed by now, or other work goes in through it. Merge nothing, and delete no branch. Where you may not close it, ask the user to.`;
}
