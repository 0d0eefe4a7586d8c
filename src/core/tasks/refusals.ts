import type { TaskRecord } from '../../shared/records/task.ts';
import type { HoldWay } from '../wakes/wake.ts';

/** A change of a task that is refused before anything is written. Its message is the sentence that is shown. */
export class TaskGraphRefusal extends Error {
  override readonly name = 'TaskGraphRefusal';
}

export type NamedTask = Pick<TaskRecord, 'id' | 'key' | 'title'>;

/** Why a task can't be merged or closed now, for whoever settles it. */
export interface SettleRefusal {
  readonly refused: 'children-open' | 'blocked' | 'autonomy-off' | 'work-not-landed';
  readonly task: NamedTask;
  /** The tasks that hold it. */
  readonly tasks: readonly NamedTask[];
  readonly ways: readonly HoldWay[];
  readonly text: string;
}

export function named({ id, key, title }: NamedTask): NamedTask {
  return { id, key, title };
}
