/*
 * Follows the list of projects with batches, both for the panel's gate and for its folded header.
 */
import { batchesPanelSummary } from '../../../../shared/i18n/messages.ts';
import type { PanelSummary } from './panelSource.ts';
import { readSource } from './readSource.ts';

/**
 * One project is enough, even if none is open.
 */
export const batchesThere = readSource('projects.batches', {}, (projects) => projects.length > 0 || null);

let last: PanelSummary = { text: '' };
export const batchesSummary = readSource('projects.batches', {}, (projects) => {
  const count = projects.filter(({ open }) => open).length;
  // With no open project the header gets empty text.
  const text = count === 0 ? '' : batchesPanelSummary({ count });
  if (text !== last.text) last = { text };
  return last;
});
