import type { TaskRecord } from '../../shared/records/task.ts';

/** Whether the work happens where the captain keeps the project, not in a copy. */
export function isInPlace({ shape, intent }: Pick<TaskRecord, 'shape' | 'intent'>): boolean {
  return Boolean(shape?.in_folder || shape?.in_place) || isPanelWork({ intent });
}

/** Whether the work is on the captain's own panels, in the one workspace that these have. */
export function isPanelWork({ intent }: Pick<TaskRecord, 'intent'>): boolean {
  return intent?.kind === 'personal-ui';
}

/** The number of the pull request that the task is there to close, where it is such a task. */
export function pullToClose({ shape }: Pick<TaskRecord, 'shape'>): number | undefined {
  const pull = shape?.in_place?.pull;
  const isNumbered = typeof pull === 'object' && pull !== null && 'number' in pull;
  return isNumbered && typeof pull.number === 'number' ? pull.number : undefined;
}
