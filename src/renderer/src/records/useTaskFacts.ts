import { useMemo } from 'react';
import { modelOfKey } from '../../../shared/modelNames.ts';
import type { TaskDetail } from '../../../shared/records/taskDetail.ts';
import { type TaskFacts, taskFactsOf } from '../../../shared/taskWords/taskFacts.ts';
import { useShellStore } from '../state/shell.ts';

/** What is known of a task, and the name of its project, as its record and its summary both show it. */
export function useTaskFacts(detail: TaskDetail): {
  readonly facts: TaskFacts;
  readonly project: string | undefined;
} {
  const board = useShellStore((state) => state.board);
  const facts = useMemo(
    () =>
      taskFactsOf(detail, {
        modelName: (model) => modelOfKey(model)?.id ?? model,
        keyOf: (id) => board?.tasks.find((task) => task.id === id)?.key,
      }),
    [detail, board],
  );
  return { facts, project: board?.projects.find(({ id }) => id === detail.projectId)?.name };
}
