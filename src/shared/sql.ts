import { isRecord } from './common/isRecord.ts';

/** The views that panels and cards may query. A view keeps its name and its columns; a new need is a new view. */
export const SQL_VIEWS = ['v_tasks_v1', 'v_usage_v1'] as const;

/** Whether a reader that holds one answer to its query learns nothing from the other. */
export function sameSqlAnswer(one: unknown, other: unknown): boolean {
  if (!isRecord(one) || !isRecord(other)) return false;
  if ('refused' in one || 'refused' in other) {
    return one.refused === other.refused && one.message === other.message;
  }
  return (
    one.truncated === other.truncated &&
    JSON.stringify([one.columns, one.rows]) === JSON.stringify([other.columns, other.rows])
  );
}
