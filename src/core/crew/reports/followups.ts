/*
 * Files extra work that a crewmate comes upon as a task of its own. The request becomes a brief
 * that carries the origin's handle, title, delivery and rigor, and one atomic step then files it
 * and passes on the answer. The running turn, where there is one, keeps the new id.
 */
import { randomUUID } from 'node:crypto';
import { taskHandle } from '../../../shared/records/task.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { CrewmateToolDelegate } from '../../tools/crewmateToolDelegate.ts';
import { renderFollowupBrief } from '../brief/followupBrief.ts';
import type { TaskRuntime } from '../crewCore.ts';

export interface FollowupsHost {
  readonly tasks: Pick<TaskService, 'atomic' | 'fileFollowup' | 'get' | 'policiesOf'>;
  readonly runtimeOf: (taskId: string) => Pick<TaskRuntime, 'label' | 'turn'> | undefined;
}

/** Has a crewmate file the work that it finds beside its own. It starts once the steerwright or the captain says so. */
export function followupTools(
  taskId: string,
  { tasks, runtimeOf }: FollowupsHost,
): Pick<CrewmateToolDelegate, 'onFollowup'> {
  return {
    async onFollowup({ title, goal, why, blocksMe }, { alongside }) {
      const origin = tasks.get(taskId);
      if (origin === undefined) throw new Error('Your task is gone, so nothing was filed.');
      const runtime = runtimeOf(taskId);
      // The brief takes its delivery and rigor from the origin task, so the crewmate has no say in
      // them.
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
      const wait = blocksMe ? ' Your own task waits for it.' : '';
      // A throw while filing leaves before alongside is called, so no words claim a task that
      // wasn't filed.
      const answer = tasks.atomic(() => {
        const filed = tasks.fileFollowup({
          id,
          originId: taskId,
          title,
          goal,
          why,
          prompt,
          blocksOrigin: blocksMe,
        });
        const words = `Filed ${taskHandle(filed)} "${title}". The steerwright decides when it starts.${wait}`;
        alongside(words);
        return words;
      });
      // Comes after the atomic step, so a filing that throws leaves no id on the turn.
      runtime?.turn?.filed.add(id);
      return answer;
    },
  };
}
