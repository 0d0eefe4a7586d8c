import { randomUUID } from 'node:crypto';
import { taskHandle } from '../../../shared/records/task.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { CrewmateToolDelegate } from '../../tools/crewmateToolDelegate.ts';
import { renderFollowupBrief } from '../brief/followupBrief.ts';
import type { TaskRuntime } from '../crewCore.ts';

export interface FollowupsHost {
  readonly tasks: Pick<TaskService, 'fileFollowup' | 'get' | 'policiesOf'>;
  readonly runtimeOf: (taskId: string) => Pick<TaskRuntime, 'label' | 'turn'> | undefined;
}

/** Has a crewmate file the work that it finds beside its own. It starts once the steerwright or the captain says so. */
export function followupTools(
  taskId: string,
  { tasks, runtimeOf }: FollowupsHost,
): Pick<CrewmateToolDelegate, 'onFollowup'> {
  return {
    async onFollowup({ title, goal, why, blocksMe }) {
      const origin = tasks.get(taskId);
      if (origin === undefined) throw new Error('Your task is gone, so nothing was filed.');
      const runtime = runtimeOf(taskId);
      const { delivery, rigor } = tasks.policiesOf(origin);
      const prompt = renderFollowupBrief({
        goal,
        why,
        filedBy: runtime?.label ?? `the crewmate on ${taskHandle(origin)}`,
        origin: { key: taskHandle(origin), title: origin.title },
        delivery: delivery.value,
        rigor: rigor.value,
      });
      const id = randomUUID();
      const filed = tasks.fileFollowup({
        id,
        originId: taskId,
        title,
        goal,
        why,
        prompt,
        blocksOrigin: blocksMe,
      });
      runtime?.turn?.filed.add(id);
      const wait = blocksMe ? ' Your own task waits for it.' : '';
      return `Filed ${taskHandle(filed)} "${title}". The steerwright decides when it starts.${wait}`;
    },
  };
}
