import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import type { Listeners } from '../../common/listeners.ts';
import type { LiveBuilds } from '../../personal/building/liveBuilds.ts';
import { placeWords } from '../../personal/building/placeWords.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { isPanelWork } from '../../tasks/workInPlace.ts';
import type { CrewmateToolDelegate } from '../../tools/crewmateToolDelegate.ts';

/** The workspace of the captain's own panels, and the panels that are being built there. */
export interface PanelBuilding
  extends Pick<LiveBuilds, 'beginLiveTask' | 'commitTurn' | 'endLiveTask' | 'liveTasks' | 'place'> {
  /** The id of the workspace's project. Its folder is there afterwards. */
  workspaceProject(): Promise<string>;
}

export interface PanelWorkHost {
  readonly building: PanelBuilding;
  readonly tasks: Pick<TaskService, 'get' | 'listActive' | 'timeline'>;
  readonly starts: Pick<Listeners<[taskId: string]>, 'subscribe'>;
  readonly turnEnds: Pick<Listeners<[taskId: string]>, 'subscribe'>;
}

/** The crew's work on the captain's own panels: from its start to its end, whatever it changes is kept turn by turn. */
export class PanelWork {
  readonly #host: PanelWorkHost;
  /** The last report of each task that a commit was made under. */
  readonly #told = new Map<string, number>();

  constructor(host: PanelWorkHost) {
    this.#host = host;
  }

  /** Takes up what the last run left; answers what ends it. */
  watch(): () => void {
    const { building, tasks, starts, turnEnds } = this.#host;
    for (const task of tasks.listActive()) if (isPanelWork(task)) building.beginLiveTask(task.id);
    for (const taskId of building.liveTasks()) {
      const task = tasks.get(taskId);
      if (task === undefined || isClosedTask(task)) void this.ended(taskId);
    }
    const stops = [
      starts.subscribe((taskId) => {
        if (this.#isPanels(taskId)) building.beginLiveTask(taskId);
      }),
      turnEnds.subscribe((taskId) => {
        if (this.#isPanels(taskId)) void this.#keep(taskId);
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }

  toolsFor(task: TaskRecord): Pick<CrewmateToolDelegate, 'onPlacePanel'> {
    if (!isPanelWork(task)) return {};
    return {
      onPlacePanel: async (panelId) => placeWords(await this.#host.building.place(task.id, panelId)),
    };
  }

  /** Called once nothing works for the task any more. */
  async ended(taskId: string): Promise<void> {
    this.#told.delete(taskId);
    await this.#host.building.endLiveTask(taskId).catch((error: unknown) => {
      console.error(`[crew] What task ${taskId} left in the workspace of panels could not be kept:`, error);
    });
  }

  async #keep(taskId: string): Promise<void> {
    const { building, tasks } = this.#host;
    const report = tasks.timeline(taskId).findLast(({ kind }) => kind === 'report');
    const isNew = report !== undefined && report.id !== this.#told.get(taskId);
    if (report) this.#told.set(taskId, report.id);
    await building.commitTurn(taskId, isNew ? report.text : '').catch((error: unknown) => {
      console.error(`[crew] A turn of task ${taskId} could not be committed with its panels:`, error);
    });
  }

  #isPanels(taskId: string): boolean {
    const task = this.#host.tasks.get(taskId);
    return task !== undefined && isPanelWork(task);
  }
}
