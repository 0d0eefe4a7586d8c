import { type TaskRecord, taskHandle } from '../../shared/records/task.ts';
import type { StandingAllowance } from '../../shared/words/allowances.ts';
import type { TaskWriter } from './taskWriter.ts';
import { walkTasks } from './walk.ts';

/** Answers what the captain allowed to a piece of work, whichever of its attempts they said it to. */
export class TaskAllowances {
  readonly #writer: TaskWriter;

  constructor(writer: TaskWriter) {
    this.#writer = writer;
  }

  /** Every yes that stands on the task's line of work, the oldest first, each with the task that it was given on. */
  alreadyAllowed({ id }: Pick<TaskRecord, 'id'>): readonly StandingAllowance[] {
    return this.workLine(id)
      .flatMap(({ delivery, ...task }) =>
        (delivery?.captainAllowances ?? []).map((yes) => {
          return { ...yes, from: { id: task.id, key: taskHandle(task), title: task.title } };
        }),
      )
      .toSorted((one, other) => one.at - other.at);
  }

  /** The task, with those whose work it took over and those that took over its own. */
  workLine(taskId: string): readonly TaskRecord[] {
    const { tasks } = this.#writer;
    return [...walkTasks([taskId], (id) => this.#joined(id))].flatMap(({ id }) => tasks.get(id) ?? []);
  }

  /** Its retries and replacements, and what it is one of. */
  #joined(id: string): readonly string[] {
    const { links, tasks } = this.#writer;
    const { references } = tasks;
    return [
      ...links.listTo(id, 'replaced-by').map(({ fromId }) => fromId),
      ...links.listFrom(id).flatMap(({ type, toId }) => (type === 'replaced-by' ? toId : [])),
      ...references.ofKind(id, 'retry-of').flatMap(({ targetId }) => targetId ?? []),
      ...references.naming(id, 'retry-of').map(({ taskId }) => taskId),
    ];
  }
}
