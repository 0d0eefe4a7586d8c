import type { TaskRecord } from '../../shared/records/task.ts';
import type { TaskActionLine } from '../../shared/records/taskActivity.ts';
import { BOARD_RECENT_MS, type TaskView } from '../../shared/records/taskBoard.ts';
import type { TaskDetail } from '../../shared/records/taskDetail.ts';
import type { RecordReader } from '../recordReads/recordReader.ts';
import { composeDetail, type DetailSources } from './composeDetail.ts';
import type { TaskProtocol } from './taskProtocol.ts';

/** How many closed tasks a search answers. */
export const SEARCH_LIMIT = 50;

export interface TaskRecordsHost extends Omit<DetailSources, 'viewOf'> {
  readonly board: Pick<TaskProtocol, 'viewOf'>;
  readonly actionsOf: (task: TaskRecord) => Promise<readonly TaskActionLine[]>;
  readonly recordReader: Pick<RecordReader, 'closedTasks'>;
  readonly now: () => number;
}

/** Reads what the board leaves out: one task's whole record, and the work that closed long ago. */
export class TaskRecords {
  readonly #host: TaskRecordsHost;

  constructor(host: TaskRecordsHost) {
    this.#host = host;
  }

  async detail(reference: string): Promise<TaskDetail | undefined> {
    const { tasks, board, actionsOf } = this.#host;
    const found = tasks.resolve(reference);
    if (found === undefined) return undefined;
    const actions = await actionsOf(found);
    // The record went on while the conversation was read.
    const task = tasks.get(found.id);
    const view = task && board.viewOf(task);
    return (
      view && composeDetail(task, view, actions, { ...this.#host, viewOf: (part) => board.viewOf(part) })
    );
  }

  /** The tasks that a list made of the board doesn't find, the last one closed first. */
  async search(words: string): Promise<readonly TaskView[]> {
    const { tasks, board, recordReader, now } = this.#host;
    const text = words.trim();
    if (text === '') return [];
    const { ids } = await recordReader.closedTasks({
      text,
      boardSince: now() - BOARD_RECENT_MS,
      limit: SEARCH_LIMIT,
    });
    // They were found by another process, and some may be gone by now.
    return ids.flatMap((id) => {
      const task = tasks.get(id);
      return task ? [board.viewOf(task)] : [];
    });
  }
}
