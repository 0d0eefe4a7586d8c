import { nowCountsLine, nowPanelUnread, type PanelProps, useRead } from '@ambrovex/contracts';
import { Empty } from '@ambrovex/ui';
import { useEffect, useMemo, useRef } from 'react';
import { useBoardAsks } from './cards/board/useBoardAsks.ts';
import { keepUnchanged } from './keepUnchanged.ts';
import { TaskList } from './TaskList.tsx';
import type { PanelTaskRow } from './taskBoard.ts';
import { useListLook } from './useListLook.ts';
import './panel.css';

const NONE: readonly PanelTaskRow[] = [];

/** The captain's tasks by what they wait for. */
export default function Tasks(props: PanelProps) {
  useBoardAsks(props);
  const { value: read, error } = useRead(props.reads, 'tasks.board', {});
  const [look, onLook] = useListLook(props.store);
  const tasks = useUnchanged(read?.tasks ?? NONE);
  // The window's own changes draw nothing of it anew.
  const board = useMemo(() => read && { ...read, tasks }, [read, tasks]);
  const counts = board && nowCountsLine(board);
  const { rail } = props;
  useEffect(() => {
    if (counts !== undefined) void rail.summarize(counts);
  }, [rail, counts]);
  if (!board || !look) return error && <Empty>{nowPanelUnread()}</Empty>;
  return <TaskList {...props} board={board} look={look} onLook={onLook} />;
}

/** The rows of the newest read, each the same object for as long as it reads the same. */
function useUnchanged(next: readonly PanelTaskRow[]): readonly PanelTaskRow[] {
  const kept = useRef(next);
  kept.current = keepUnchanged(kept.current, next);
  return kept.current;
}
