import type { DatabaseSync } from 'node:sqlite';
import { foldForSearch } from '../../shared/words/searchText.ts';
import { numberColumn, textColumn } from '../storage/columns.ts';
import { prepared, type StatementSource } from '../storage/statements.ts';

/** Which tasks are asked for; without a field it narrows nothing. */
export interface TaskSelectionInput {
  readonly status?: string | undefined;
  readonly projectId?: string | undefined;
  /** Found in a task's title or goal. */
  readonly text?: string | undefined;
  readonly skip?: number | undefined;
  readonly limit?: number | undefined;
}

/** The ids of the selected tasks, the newest first, and how many match beside the page. */
export interface TaskSelection {
  readonly ids: string[];
  readonly total: number;
}

export interface ClosedTaskSearchInput {
  /** Found in a task's key or title. */
  readonly text: string;
  /** Work that closed since then is on the board, which lists it itself. */
  readonly boardSince: number;
  readonly limit: number;
}

/** The ids of the tasks that were found, the last one closed first. */
export interface ClosedTaskSearch {
  readonly ids: string[];
}

/** Makes a text comparable within a query as `foldForSearch` does. */
export function registerTaskSearch(db: DatabaseSync): void {
  db.function('fold_for_search', { deterministic: true }, (text) =>
    typeof text === 'string' ? foldForSearch(text) : '',
  );
}

export function selectTasks(db: StatementSource, input: TaskSelectionInput): TaskSelection {
  const { status = null, projectId = null, text = '', skip = 0, limit = -1 } = input;
  const matching = `FROM tasks task LEFT JOIN task_specifications specification
      ON specification.id = task.specification_id
    WHERE (:status IS NULL OR task.status = :status) AND (:projectId IS NULL OR task.project_id = :projectId)
      AND (:text = '' OR instr(fold_for_search(task.title), :text) > 0
        OR instr(fold_for_search(specification.goal), :text) > 0)`;
  const wanted = { status, projectId, text: foldForSearch(text) };
  const total = prepared(db, `SELECT count(*) AS total ${matching}`).get(wanted);
  const rows = prepared(
    db,
    `SELECT task.id ${matching} ORDER BY task.created_at DESC, task.rowid DESC LIMIT :limit OFFSET :skip`,
  ).all({ ...wanted, limit, skip });
  return {
    ids: rows.map((row) => textColumn(row, 'id')),
    total: total === undefined ? 0 : numberColumn(total, 'total'),
  };
}

/**
 * The board lists no questions, so the search finds those that were answered since as well. Tasks from before closes
 * were dated are older than any board.
 */
export function selectClosedTasks(db: StatementSource, input: ClosedTaskSearchInput): ClosedTaskSearch {
  const rows = prepared(
    db,
    `SELECT id FROM tasks WHERE status IN ('done', 'dropped')
      AND (coalesce(closed_at, 0) < :boardSince OR kind = 'question')
      AND (instr(fold_for_search(key), :text) > 0 OR instr(fold_for_search(title), :text) > 0)
    ORDER BY closed_at DESC, rowid DESC LIMIT :limit`,
  ).all({ ...input, text: foldForSearch(input.text) });
  return { ids: rows.map((row) => textColumn(row, 'id')) };
}
