import type { TaskRecord } from '../../shared/records/task.ts';

/** Whether the work happens where the captain keeps the project, not in a copy. */
export function isInPlace({ shape, intent }: Pick<TaskRecord, 'shape' | 'intent'>): boolean {
  return Boolean(shape?.in_folder || shape?.in_place) || isPanelWork({ intent });
}

/** Whether the work is on the captain's own panels, in the one workspace that these have. */
export function isPanelWork({ intent }: Pick<TaskRecord, 'intent'>): boolean {
  return intent?.kind === 'personal-ui';
}
