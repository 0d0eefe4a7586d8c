import { z } from 'zod';
import { type ActionLine, actionLine } from './actionLine.ts';

const PANEL_NAMES: Readonly<Record<string, string>> = {
  now: 'Tasks',
  activity: 'Activity',
  knowledge: 'Knowledge',
  automation: 'Automation',
  'batches-panel': 'Batches',
};

export const panelActions = {
  'panel-collapse': actionLine({
    area: 'panels',
    tier: 'asked',
    line: 'Folds a side panel to its header, or opens it.',
    change: 'amx:settings:layout:set',
    current: 'amx:settings:layout:get',
    fields: ['collapsedPanels'],
    value: z.strictObject({ surface: z.string().min(1), collapsed: z.boolean() }),
    toRequest: ({ surface, collapsed }, current) => [
      { ...current, collapsedPanels: { ...current.collapsedPanels, [surface]: collapsed } },
    ],
    readValue: ({ collapsedPanels }) => ({ collapsed: collapsedPanels }),
    trailOf([asked], _result, before) {
      const [was, now] = [before.collapsedPanels, asked.collapsedPanels ?? {}];
      const surface = Object.keys({ ...was, ...now }).find((id) => (was[id] === true) !== (now[id] === true));
      return surface === undefined ? undefined : { surface, collapsed: now[surface] === true };
    },
    targetOf: ({ surface }) => surface,
    done: ({ surface, collapsed }) => `${PANEL_NAMES[surface] ?? surface} ${collapsed ? 'folded' : 'opened'}`,
  }),

  'panels-switch': actionLine({
    area: 'panels',
    tier: 'asked',
    line: "Turns the captain's own panels and the added ones on or off. The app's own panels stay.",
    change: 'amx:settings:panels:set',
    current: 'amx:settings:panels:get',
    value: z.strictObject({ enabled: z.boolean() }),
    toRequest: ({ enabled }) => [enabled],
    readValue: ({ enabled }) => ({ enabled }),
    done: ({ enabled }) => `your panels ${enabled ? 'on' : 'off'}`,
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;
