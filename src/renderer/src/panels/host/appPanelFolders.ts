import activity from '../../../../panels/activity/manifest.json' with { type: 'json' };
import now from '../../../../panels/now/manifest.json' with { type: 'json' };
import { activitySummary } from './activitySummary.ts';
import type { AppPanelFolder } from './gatedPanels.ts';
import { nowCommandWords } from './nowCommandWords.ts';
import { tasksContent, tasksSummary } from './tasksSource.ts';

/** The app's own panels that are whole. Each is one line here; what isn't named stands on no rail. */
export const APP_PANEL_FOLDERS: readonly AppPanelFolder[] = [
  { id: 'activity', manifest: activity, summary: activitySummary },
  { id: 'now', manifest: now, words: nowCommandWords, source: tasksContent, summary: tasksSummary },
];
