import { activityPanelEmpty, activityPanelUnread, type PanelProps, useRead } from '@ambrovex/contracts';
import { Empty } from '@ambrovex/ui';
import { useMemo } from 'react';
import { Feed } from './Feed.tsx';
import type { NamedTask } from './feedRows.ts';
import './panel.css';

/** What the crew and the app did lately. */
export default function Activity({ reads, point, view, focus }: PanelProps) {
  const { value: lines, error } = useRead(reads, 'feed.recent', {});
  const { value: board } = useRead(reads, 'tasks.board', {});
  const tasks = useSameTasks(board?.tasks ?? []);
  if (!lines) return error && <Empty>{activityPanelUnread()}</Empty>;
  if (lines.length === 0) return <Empty>{activityPanelEmpty()}</Empty>;
  return <Feed lines={lines} tasks={tasks} litTaskId={view.litTaskId} point={point} focus={focus} />;
}

/** The names of all tasks: the same list for as long as none comes or goes. */
function useSameTasks(tasks: readonly NamedTask[]): readonly NamedTask[] {
  const names = JSON.stringify(tasks.map(({ id, key }) => ({ id, key })));
  return useMemo(() => JSON.parse(names), [names]);
}
