import { useRef } from 'react';
import { sameValue } from '../../../../shared/common/sameValue.ts';
import type { PanelWindow } from '../../../../shared/panels/contract.ts';
import { useShellStore } from '../../state/shell.ts';
import { panelViewOf } from './panelView.ts';

/** For a panel that reads no tasks: what is open is none of its business. */
const NOTHING_TO_MARK: PanelWindow = {
  openTaskIds: [],
  shownTaskId: null,
  litTaskId: null,
  focusedProjectId: null,
};

/** The same view for as long as nothing in it changes. */
export function usePanelView(reads: readonly string[] = []): PanelWindow {
  const last = useRef<PanelWindow>(undefined);
  return useShellStore((state) => {
    if (!reads.includes('tasks.board')) return NOTHING_TO_MARK;
    const now = panelViewOf(state);
    if (!last.current || !sameValue(last.current, now)) last.current = now;
    return last.current;
  });
}
