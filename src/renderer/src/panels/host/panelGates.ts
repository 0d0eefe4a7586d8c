import { automationsThere } from './automationsSource.ts';
import { batchesThere } from './batchesSource.ts';
import type { AppPanelGate } from './gatedPanels.ts';
import { knowledgeThere } from './knowledgeSource.ts';
import type { PanelSource } from './panelSource.ts';

/** What some of the app's panels wait for: each comes once its gate holds something, and goes with that. */
export const PANEL_GATES = {
  automation: automationsThere,
  batches: batchesThere,
  knowledge: knowledgeThere,
} as const satisfies Readonly<Record<AppPanelGate, PanelSource>>;
