import { hasAutomations } from '../../../../shared/panels/panelGates.ts';
import { automationSummary } from '../../../../shared/words/automations.ts';
import type { PanelSummary } from './panelSource.ts';
import { readSource } from './readSource.ts';

export const automationsThere = readSource('automation.rules', {}, (read) => hasAutomations(read) || null);

let last: PanelSummary = { text: '' };
export const automationsSummary = readSource('automation.rules', {}, ({ state, rules }) => {
  const text = automationSummary(rules, state === 'unavailable');
  if (text !== last.text) last = { text };
  return last;
});
