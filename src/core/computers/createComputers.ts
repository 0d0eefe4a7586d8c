import { userInfo } from 'node:os';
import { isClosedTask, taskHandle } from '../../shared/records/task.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { dataPath } from '../common/dataFolder.ts';
import type { AppPaths } from '../common/paths.ts';
import { ownComputerName } from '../connection/ownName.ts';
import type { CoreEventBus } from '../events.ts';
import type { HostCapabilities } from '../host.ts';
import type { AgentPrograms } from '../processes/agentPrograms.ts';
import type { RunningArea } from '../running/createRunning.ts';
import { runKeptJobHere } from '../running/keptJobHere.ts';
import { LeftBehind } from '../running/leftBehind.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { ComputersView } from './computersView.ts';
import { KeptJobs } from './keptJobs.ts';
import { KeptRunning } from './keptRunning.ts';

export interface ComputersGround extends Pick<RunningArea, 'loadLine' | 'lookAtComputer'> {
  readonly host: Pick<HostCapabilities, 'app'>;
  readonly paths: AppPaths;
  readonly tasks: Pick<TaskService, 'get'>;
  readonly agentPrograms: AgentPrograms;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly events: Pick<CoreEventBus, 'emit'>;
}

/** What the crew's computers have left, and what runs on them for work that is over. */
export function createComputers(ground: ComputersGround) {
  const { host, paths, tasks, agentPrograms, ticker, events, loadLine, lookAtComputer } = ground;
  const keptRoot = dataPath(paths.userData, 'kept');
  const keptJobs = new KeptJobs(keptRoot);
  const ownName = ownComputerName(host.app.packaged);
  return {
    leftBehind: new LeftBehind({
      ...{ paths, keptRoot, agentPrograms, loadRuns: () => loadLine.runs() },
      isClosed(taskId) {
        const task = tasks.get(taskId);
        return task !== undefined && isClosedTask(task);
      },
    }),
    /** Keeps the jobs that outlive a task of this computer's. */
    keepJobs: (taskId: string, jobs: Parameters<KeptJobs['recordHere']>[0]): void => {
      const task = tasks.get(taskId);
      const of = { task: taskId, key: task ? taskHandle(task) : taskId, account: userInfo().username };
      keptJobs.recordHere(jobs, { ...of, at: ticker.now() });
      events.emit('amx:automation:changed', { ok: true });
    },
    keptRunning: new KeptRunning({
      jobs: keptJobs,
      nameOf: (computer) => computer ?? ownName,
      // No crewmate works on another computer yet, so no job is kept there.
      run: async (computer, order) =>
        computer === null ? runKeptJobHere({ keptRoot, agentPrograms }, order) : 'unreachable',
      changed: () => events.emit('amx:automation:changed', { ok: true }),
      now: ticker.now,
    }),
    computersView: new ComputersView({ look: lookAtComputer, loadRuns: () => loadLine.runs(), ownName }),
  };
}

export type ComputersArea = ReturnType<typeof createComputers>;
