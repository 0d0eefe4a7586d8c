/*
 * Reads `tasks.board` and hands the result to `Board` together with the card's own props.
 */
import { nowPanelBoardUnread, type PanelProps, useRead } from '@ambrovex/contracts';
import { Empty } from '@ambrovex/ui';
import { Board } from './board/Board.tsx';

/** The board as a card on the stage. */
export default function TaskBoardCard(props: PanelProps) {
  const { value: read, error } = useRead(props.reads, 'tasks.board', {});
  // Without a value or an error nothing is drawn. An error next to a value that was read before
  // does not hide the board.
  if (!read) return error && <Empty>{nowPanelBoardUnread()}</Empty>;
  return <Board read={read} {...props} />;
}
