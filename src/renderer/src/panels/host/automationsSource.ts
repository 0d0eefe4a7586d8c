import { automationSummary } from '../../../../shared/words/automations.ts';
import type { PanelSummary } from './panelSource.ts';
import { readSource } from './readSource.ts';

/** Whether the captain has automations. What a runbook brings by itself is none of theirs. */
export const automationsThere = readSource(
  'automation.rules',
  {},
  ({ rules }) => rules.some(({ brought }) => !brought) || null,
);

let last: PanelSummary = { text: '' };
export const automationsSummary = readSource('automation.rules', {}, ({ state, rules }) => {
  const text = automationSummary(rules, state === 'unavailable');
  if (text !== last.text) last = { text };
  return last;
});
