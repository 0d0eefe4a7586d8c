import { useRef } from 'react';
import { sameValue } from '../../../../shared/common/sameValue.ts';
import type { PanelWindow } from '../../../../shared/panels/contract.ts';
import { useShellStore } from '../../state/shell.ts';
import { panelViewOf } from './panelView.ts';

/** The same view for as long as nothing in it changes. */
export function usePanelView(): PanelWindow {
  const last = useRef<PanelWindow>(undefined);
  return useShellStore((state) => {
    const now = panelViewOf(state);
    if (!last.current || !sameValue(last.current, now)) last.current = now;
    return last.current;
  });
}
