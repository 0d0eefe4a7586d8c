import type { StartAttempt, TaskRecord } from '../../shared/records/task.ts';
import type { TaskLink } from '../../shared/records/taskLink.ts';
import type { TaskWriter } from './taskWriter.ts';
import { walkTasks } from './walk.ts';

/** What a view of many tasks reads beside their records. */
export class TaskBoardReads {
  readonly #writer: TaskWriter;

  constructor(writer: TaskWriter) {
    this.#writer = writer;
  }

  closedSince(at: number): readonly TaskRecord[] {
    return this.#writer.tasks.listClosedSince(at);
  }

  /** A start that is under way. */
  startAttempt(id: string): StartAttempt | undefined {
    return this.#writer.tasks.execution.startAttempt(id);
  }

  parts(id: string): { readonly total: number; readonly closedIds: readonly string[] } {
    const { tasks } = this.#writer;
    return { total: tasks.childIds(id).length, closedIds: tasks.closedChildIds(id) };
  }

  /** How far a program has come. What was dropped counts nowhere, and a review is no part. */
  programParts(id: string): { readonly done: number; readonly total: number } {
    return this.#writer.tasks.programParts(id);
  }

  links(id: string): readonly TaskLink[] {
    return this.#writer.links.around(id);
  }

  /** The tasks whose views show something of this one: those that it is linked to, and those that it is a part of. */
  around(id: string): readonly string[] {
    const { links, tasks } = this.#writer;
    const above = [...walkTasks([id], (at) => [tasks.standing(at)?.parentId ?? []].flat())].map(
      (step) => step.id,
    );
    return [...above, ...links.around(id).flatMap(({ fromId, toId }) => [fromId, toId])].filter(
      (other) => other !== id,
    );
  }
}
