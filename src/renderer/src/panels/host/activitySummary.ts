import type { PanelSummary } from './panelSource.ts';
import { readSource } from './readSource.ts';

/** The newest line of Activity, for its folded header. */
export const activitySummary = readSource('feed.recent', {}, (lines): PanelSummary | null => {
  const newest = lines.at(-1);
  return newest ? { text: newest.text, at: newest.at } : null;
});
