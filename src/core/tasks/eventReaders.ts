import type { TaskConcern, TaskRelation } from '../../shared/records/taskEvent.ts';
import type { TaskLinkStore } from '../storage/tasks/linkStore.ts';
import type { TaskStore } from '../storage/tasks/taskStore.ts';
import { walkTasks } from './walk.ts';

interface Around {
  readonly links: TaskLinkStore;
  readonly tasks: TaskStore;
}

/**
 * Who reads a task's milestones: the task it is a part of, those that wait for it and those it was found on. Where it
 * replaces another task, the ones around that task read them too.
 */
export function* milestoneReaders(around: Around, id: string): Generator<TaskConcern, void, undefined> {
  const { links, tasks } = around;
  const replaced = (of: string) => links.listTo(of, 'replaced-by').map(({ fromId }) => fromId);
  for (const { id: viaTaskId, before } of walkTasks([id], replaced)) {
    if (before) yield { taskId: viaTaskId, relation: 'replacement', viaTaskId: before.id };
    const parentId = tasks.standing(viaTaskId)?.parentId;
    if (parentId) yield { taskId: parentId, relation: 'part', viaTaskId };
    for (const { type, toId } of links.listFrom(viaTaskId)) {
      if (type === 'blocks') yield { taskId: toId, relation: 'blocker', viaTaskId };
      if (type === 'discovered-from') yield { taskId: toId, relation: 'follow-up', viaTaskId };
    }
  }
}

/** How the tasks that a line names read it. One that nothing joins to the line's task doesn't. */
export function namedReaders(
  around: Around,
  taskId: string,
  named: readonly string[],
): readonly TaskConcern[] {
  if (named.length === 0) return [];
  const joined = [...milestoneReaders(around, taskId), ...otherEnds(around, taskId)];
  return named.flatMap((id) => joined.find((concern) => concern.taskId === id && id !== taskId) ?? []);
}

/** The ends of a task's links that don't read its milestones. */
function otherEnds({ links }: Around, id: string): readonly TaskConcern[] {
  const joinedAs = (relation: TaskRelation) => (taskId: string) => ({ taskId, relation, viaTaskId: id });
  const to = (type: 'blocks' | 'discovered-from' | 'related') =>
    links.listTo(id, type).map(({ fromId }) => fromId);
  const from = (wanted: 'replaced-by' | 'related') =>
    links.listFrom(id).flatMap(({ type, toId }) => (type === wanted ? toId : []));
  return [
    ...to('blocks').map(joinedAs('waiter')),
    ...to('discovered-from').map(joinedAs('origin')),
    ...from('replaced-by').map(joinedAs('replaced')),
    ...[...to('related'), ...from('related')].map(joinedAs('related')),
  ];
}
