import type { JobManager, RunningJob } from '../jobs/jobManager.ts';
import type { TaskRuntime } from './crewCore.ts';

/** What goes on for a task without its crewmate's turn. A client may run several things as one, and not say what they are. */
export type BackgroundJob = Omit<RunningJob, 'command'> & { readonly command?: string };

/** All that runs in the background for a task, whoever runs it, and what has run for longest first. */
export type BackgroundWork = (taskId: string) => readonly BackgroundJob[];

export function backgroundWorkOf(
  jobs: Pick<JobManager, 'runningJobs'>,
  runtimeOf: (taskId: string) => Pick<TaskRuntime, 'clientJob'> | undefined,
): BackgroundWork {
  return (taskId) => {
    const { clientJob } = runtimeOf(taskId) ?? {};
    const running: readonly BackgroundJob[] = jobs.runningJobs(taskId);
    return (clientJob ? [...running, clientJob] : running).toSorted(
      (one, other) => one.startedAt - other.startedAt,
    );
  };
}
