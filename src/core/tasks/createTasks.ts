/*
 * Wires the task side around a single TaskService, which the activity trail, the remover of closed
 * copies, the closed tasks' files and the timeline all share. One TaskCopies likewise goes both to
 * ClosedCopies and to the caller. Building ClosedCopies starts no sweep: the caller begins that
 * with removeLeftBehind, retry or watch.
 */
import type { OverflowFiles } from '../attachments/overflow.ts';
import type { ClaudeTranscriptLookup } from '../claude/record/transcripts.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { type AppPaths, crewmateSessionsDir } from '../common/paths.ts';
import type { CardStore } from '../storage/cards/cardStore.ts';
import type { AppDatabase } from '../storage/database.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import type { WorkspaceService } from '../workspace/workspace.ts';
import { operationTrail } from './activity.ts';
import { ClosedCopies, type ClosedCopiesOptions } from './closedCopies.ts';
import { ClosedTaskFiles } from './leftovers.ts';
import type { TaskRepos } from './policies.ts';
import { TaskCopies, type TaskCopiesGround, workedIn } from './taskCopies.ts';
import { TaskService } from './taskService.ts';
import { TaskTimeline } from './timeline.ts';
import { KeptSessions } from './transcript/keptSessions.ts';

export interface TasksGround {
  readonly db: AppDatabase;
  readonly inbox: Pick<InboxStore, 'purgeTask'>;
  /** The registered repositories. */
  readonly repos: TaskRepos & ClosedCopiesOptions['repos'];
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly overflow: Pick<OverflowFiles, 'capWithOverflow'>;
  /**
   * One object has to serve the removal of copies, TaskCopies and the deletion of folders in the
   * background.
   */
  readonly workspace: ClosedCopiesOptions['workspace'] &
    TaskCopiesGround &
    Pick<WorkspaceService, 'deleteInBackground'>;
  readonly paths: AppPaths;
  readonly cardStore: CardStore;
  readonly claudeTranscripts: Pick<ClaudeTranscriptLookup, 'find'>;
}

/**
 * The one writer of task records, the trail that changes of settings leave there, the copies of closed tasks, and what is
 * kept of each task's history.
 */
export function createTasks(ground: TasksGround) {
  const { db, inbox, repos, ticker, overflow, workspace, paths, cardStore, claudeTranscripts } = ground;
  const keepWhole = (text: string, kind: string) =>
    overflow.capWithOverflow(text, kind, { limit: 0, force: true });
  // The clock's now is handed over detached, here and for the closed tasks' files, so it has to
  // work without its receiver.
  const tasks = new TaskService({
    db,
    repos,
    now: ticker.now,
    strict: true,
    keepWhole,
    // TaskCloses calls a hook like this inside the write that closes a task, before the status
    // changes, and not again for a task that has already closed.
    closed: (taskId) => inbox.purgeTask(taskId),
  });
  const taskCopies = new TaskCopies(workspace);
  const { worktreesDir } = paths;
  const closedCopies = new ClosedCopies({ tasks, workspace, repos, taskCopies, worktreesDir });
  const closedTaskFiles = new ClosedTaskFiles({
    tasks,
    crewmatesDir: paths.crewmatesDir,
    deleteInBackground: (folder) => workspace.deleteInBackground(folder),
    now: ticker.now,
  });
  const keptSessions = new KeptSessions({
    folderOf: (taskId) => crewmateSessionsDir(paths, taskId),
    // The transcript is looked up only when the task has both a folder it worked in and a session
    // file; without either, the answer is undefined.
    currentSession: (task) => {
      const folder = workedIn(task);
      return folder && task.sessionFile ? claudeTranscripts.find(task.sessionFile, folder) : undefined;
    },
  });
  const taskTimeline = new TaskTimeline({ tasks, cards: cardStore, sessions: keptSessions });
  return {
    tasks,
    activityTrail: operationTrail(tasks),
    taskCopies,
    closedCopies,
    closedTaskFiles,
    keptSessions,
    taskTimeline,
  };
}
