import { nowPanelCollapse, nowPanelExpand, nowPanelRowStart } from '@ambrovex/contracts';

/** What the button of a row in the backlog says. */
export const ROW_START_LABEL = nowPanelRowStart;

/** The commands that fold all parts away and bring them back, as the panel's manifest names them. */
export const COLLAPSE_ALL_ASK = 'collapse-parts';
export const EXPAND_ALL_ASK = 'expand-parts';

/** What a press on the fold of a task does. */
export function foldLabel(fold: 'open' | 'folded'): string {
  return fold === 'open' ? nowPanelCollapse() : nowPanelExpand();
}
