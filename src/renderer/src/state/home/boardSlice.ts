/*
 * Keeps the window's copy of the task board. Whole reads and pushes both go through take, which
 * joins them to the held board; a push that can't be joined leaves the board as it is and starts a
 * read of the whole.
 */
import { newestAnswer } from '../../../../shared/common/newestAnswer.ts';
import type { SteerwrightApi } from '../../../../shared/pageApi.ts';
import {
  applyTaskBoardPush,
  type TaskBoard,
  type TaskBoardPush,
} from '../../../../shared/records/taskBoard.ts';
import { withFields } from '../../common/withFields.ts';
import type { Slice } from '../slice.ts';

export interface BoardSlice {
  /** Every live task and what closed lately; null until it was read. */
  readonly board: TaskBoard | null;
  readonly loadBoard: () => Promise<void>;
  readonly applyBoardPush: (push: TaskBoardPush) => void;
}

export interface BoardApi {
  readonly tasks: Pick<SteerwrightApi['tasks'], 'board'>;
}

export const boardSlice: Slice<BoardSlice, BoardApi> = ({ set, get, api }) => {
  const newest = newestAnswer();
  const take = (push: TaskBoardPush): boolean => {
    const board = applyTaskBoardPush(get().board ?? undefined, push);
    if (board) set((state) => withFields(state, { board }));
    return board !== undefined;
  };
  return {
    board: null,
    async loadBoard() {
      const counts = newest.begin();
      const board = await api.tasks.board().catch(() => undefined);
      // A failed read or an overtaken answer leaves the board alone. Whether take accepted it is
      // not looked at here, so a read never starts another.
      if (board && counts()) take(board);
    },
    applyBoardPush(push) {
      if (!take(push)) void get().loadBoard();
    },
  };
};
