/*
 * Reads the automation rules and kept jobs for two uses: whether the panel is offered, and what
 * its folded header says. A failed check becomes null because `eitherSource` falls through to the
 * second source on null, not on `false`.
 */
import { hasAutomations, hasKeptJobs } from '../../../../shared/panels/panelGates.ts';
import { automationSummary } from '../../../../shared/words/automations.ts';
import { eitherSource, type PanelSummary } from './panelSource.ts';
import { readSource } from './readSource.ts';

/** The panel stands there for the captain's automations, and for jobs that outlived their tasks. */
export const automationsThere = eitherSource(
  readSource('automation.rules', {}, (read) => hasAutomations(read) || null),
  readSource('automation.kept', {}, (read) => hasKeptJobs(read) || null),
);

let last: PanelSummary = { text: '' };
export const automationsSummary = readSource('automation.rules', {}, ({ state, rules }) => {
  const text = automationSummary(rules, state === 'unavailable');
  // Sources compare by identity, so a new object with the same text would tell listeners for
  // nothing.
  if (text !== last.text) last = { text };
  return last;
});
