/*
 * Joins each imported manifest to what JSON can't hold: titles in the reader's language,
 * callbacks, summary sources and gates. `sidePanelsOf` makes rail panels of the entries and drops
 * one whose `id` isn't in `APP_PANELS`. `gatedManifest` gathers entries of one `gate` into one
 * plugin, so `activity` and `now`, which have none, share a plugin. The keys of `words` must be
 * names from the manifest's header or commands: titles are looked up by name, and a name without
 * an entry keeps the manifest's title.
 */
import activity from '../../../../panels/activity/manifest.json' with { type: 'json' };
import automation from '../../../../panels/automation/manifest.json' with { type: 'json' };
import batches from '../../../../panels/batches-panel/manifest.json' with { type: 'json' };
import knowledge from '../../../../panels/knowledge/manifest.json' with { type: 'json' };
import now from '../../../../panels/now/manifest.json' with { type: 'json' };
import { knowledgePanelOpenCommand, knowledgePanelOpenDirections } from '../../../../shared/i18n/messages.ts';
import { openKnowledge } from '../../knowledge/openKnowledge.ts';
import { activitySummary } from './activitySummary.ts';
import { automationsSummary } from './automationsSource.ts';
import { batchesSummary } from './batchesSource.ts';
import type { AppPanelFolder } from './gatedPanels.ts';
import { knowledgeSummary } from './knowledgeSource.ts';
import { nowCommandWords } from './nowCommandWords.ts';
import { tasksContent, tasksSummary } from './tasksSource.ts';

/** The app's own panels that are whole. Each is one line here; what isn't named stands on no rail. */
export const APP_PANEL_FOLDERS: readonly AppPanelFolder[] = [
  { id: 'activity', manifest: activity, summary: activitySummary },
  {
    id: 'knowledge',
    manifest: knowledge,
    words: { open: knowledgePanelOpenCommand, directions: knowledgePanelOpenDirections },
    acts: {
      open: () => openKnowledge({ tab: 'graph' }),
      directions: () => openKnowledge({ tab: 'directions' }),
    },
    summary: knowledgeSummary,
    gate: 'knowledge',
  },
  { id: 'batches-panel', manifest: batches, summary: batchesSummary, gate: 'batches' },
  { id: 'automation', manifest: automation, summary: automationsSummary, gate: 'automation' },
  { id: 'now', manifest: now, words: nowCommandWords, source: tasksContent, summary: tasksSummary },
];
