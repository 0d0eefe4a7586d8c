import {
  knowledgePanelConceptsOf,
  knowledgePanelUnreadableSummary,
} from '../../../../shared/i18n/messages.ts';
import type { PanelSummary } from './panelSource.ts';
import { readSource } from './readSource.ts';

/** Whether anything is known. A collection that can't be read isn't an empty one. */
export const knowledgeThere = readSource('knowledge.collections', {}, (read) => {
  if (read.state === 'unavailable') return true;
  const isKnown = read.collections.some(
    ({ concepts, findings, directions }) => concepts + findings + directions > 0,
  );
  return isKnown || null;
});

let last: PanelSummary = { text: '' };
export const knowledgeSummary = readSource('knowledge.collections', {}, (read) => {
  const text =
    read.state === 'unavailable'
      ? knowledgePanelUnreadableSummary()
      : knowledgePanelConceptsOf({
          count: read.collections.reduce((sum, { concepts }) => sum + concepts, 0),
        });
  if (text !== last.text) last = { text };
  return last;
});
