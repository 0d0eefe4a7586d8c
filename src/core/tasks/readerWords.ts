import { excerpt } from '../../shared/common/cutText.ts';
import { withoutFences } from '../../shared/outsideWords.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import { fenceOutside, READER_DATA_LABEL } from '../common/fenceOutside.ts';

/** Whether the task reads words that strangers can write: they may have worded whatever its crewmate says. */
export function isUnsafeDataReader({ shape }: Pick<TaskRecord, 'shape'>): boolean {
  return shape?.unsafe_data_reader === true;
}

/** What the crewmate said as other agents read it: a reader's words stand between marks, whole or to the limit. */
export function toldToAgents(
  task: Pick<TaskRecord, 'shape'> | undefined,
  text: string,
  at: number,
  limit: number = Number.POSITIVE_INFINITY,
): string {
  if (task === undefined || !isUnsafeDataReader(task)) return excerpt(text, limit);
  return fenceOutside(READER_DATA_LABEL, at, excerpt(withoutFences(text), limit));
}

/** The same for what was recorded of the crewmate as data. */
export function dataToldToAgents(
  task: Pick<TaskRecord, 'shape'> | undefined,
  data: unknown,
  at: number,
): unknown {
  if (task === undefined || !isUnsafeDataReader(task)) return data;
  return toldToAgents(task, JSON.stringify(data), at);
}

/** What puts a reader's words between marks; nothing for those of any other crewmate. */
export function marksFor(
  task: Pick<TaskRecord, 'shape'> | undefined,
  at: number,
): ((words: string) => string) | undefined {
  return task && isUnsafeDataReader(task) ? (words) => toldToAgents(task, words, at) : undefined;
}
