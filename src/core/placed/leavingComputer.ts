import { devicesWorkAway } from '../../shared/i18n/messages.ts';
import type { DeviceView } from '../../shared/records/device.ts';
import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import { deviceLabel } from '../../shared/words/deviceWords.ts';
import type { Drop } from '../devices/homeDevices.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { HomeCommits } from './homeCommits.ts';
import type { WorkComputers } from './workComputers.ts';

export interface LeavingComputerHost {
  readonly tasks: Pick<TaskService, 'list' | 'note' | 'placement'>;
  readonly computers: Pick<WorkComputers, 'inReach'>;
  readonly commits: Pick<HomeCommits, 'bring' | 'end'>;
  /** Ends the crewmate's turn and its conversation. */
  readonly stop: (taskId: string) => Promise<void>;
  /** Has the task go on at home, once somebody speaks to its crewmate. */
  readonly goOnHere: (task: TaskRecord) => Promise<void>;
}

const WORK_IS_HERE = 'its computer was removed; what was done there is here, and goes on here with your word';
const WORK_IS_GONE = 'its computer was removed, with the work on it that had not come home';

/**
 * Before a computer goes that runs work, its crewmates stop and all that they made comes home. One that is out of reach stays on the list
 * while it has such work, unless the captain gives that up.
 */
export async function bringWorkHome(
  { tasks, computers, commits, stop, goOnHere }: LeavingComputerHost,
  device: DeviceView,
  { isForced }: Drop,
): Promise<void> {
  const there = tasks.list().filter((task) => task.deviceId === device.id && hasCopy(task));
  if (there.length === 0) return;
  const inReach = computers.inReach(device.id);
  if (!inReach && !isForced) {
    const titles = there.map(({ title }) => `"${title}"`).join(', ');
    throw new Error(devicesWorkAway({ device: deviceLabel(device), tasks: titles }));
  }
  for (const task of there) {
    const isHere = inReach && (await isBrought(task, { commits, stop }, isForced));
    tasks.placement.markWorkspaceRemoved(task.id);
    if (isClosedTask(task)) continue;
    await goOnHere(task);
    tasks.note(task.id, isHere ? WORK_IS_HERE : WORK_IS_GONE, { news: true });
  }
}

async function isBrought(
  task: TaskRecord,
  { commits, stop }: Pick<LeavingComputerHost, 'commits' | 'stop'>,
  isForced: boolean,
): Promise<boolean> {
  try {
    await stop(task.id);
    await commits.bring(task);
    await commits.end(task, { keepBranch: true });
    return true;
  } catch (error) {
    if (!isForced) throw error;
    console.error(`[placed] The work of ${task.id} could not be brought home:`, error);
    return false;
  }
}

function hasCopy({ workspaceState }: TaskRecord): boolean {
  return workspaceState === 'present';
}
