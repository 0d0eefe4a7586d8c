/*
 * Follows the knowledge collections, to say whether the panel is offered and what its folded
 * header reads.
 */
import {
  knowledgePanelConceptsOf,
  knowledgePanelUnreadableSummary,
} from '../../../../shared/i18n/messages.ts';
import { isAnythingKnown } from '../../../../shared/panels/panelGates.ts';
import type { PanelSummary } from './panelSource.ts';
import { readSource } from './readSource.ts';

export const knowledgeThere = readSource(
  'knowledge.collections',
  {},
  (read) => isAnythingKnown(read) || null,
);

let last: PanelSummary = { text: '' };
export const knowledgeSummary = readSource('knowledge.collections', {}, (read) => {
  // Collections of 3 and 4 concepts give a count of 7; unavailable ones get words of their own
  // instead of a zero.
  const text =
    read.state === 'unavailable'
      ? knowledgePanelUnreadableSummary()
      : knowledgePanelConceptsOf({
          count: read.collections.reduce((sum, { concepts }) => sum + concepts, 0),
        });
  // The held object changes only with its text, so equal reads tell nobody.
  if (text !== last.text) last = { text };
  return last;
});
