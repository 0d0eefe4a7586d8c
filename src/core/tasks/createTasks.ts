import type { OverflowFiles } from '../attachments/overflow.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import type { AppDatabase } from '../storage/database.ts';
import { operationTrail } from './activity.ts';
import type { TaskRepos } from './policies.ts';
import { TaskService } from './taskService.ts';

export interface TasksGround {
  readonly db: AppDatabase;
  /** The registered repositories. */
  readonly repos: TaskRepos;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly overflow: Pick<OverflowFiles, 'capWithOverflow'>;
}

/** The one writer of task records, and the trail that changes of settings leave there. */
export function createTasks({ db, repos, ticker, overflow }: TasksGround) {
  const keepWhole = (text: string, kind: string) =>
    overflow.capWithOverflow(text, kind, { limit: 0, force: true });
  const tasks = new TaskService({ db, repos, now: ticker.now, strict: true, keepWhole });
  return { tasks, activityTrail: operationTrail(tasks) };
}
