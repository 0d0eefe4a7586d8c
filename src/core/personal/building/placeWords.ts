/*
 * Turns the outcome of placing panels into text for a crewmate. A refusal becomes one sentence.
 * Otherwise each panel gets its own paragraph, made from whether it was placed, what the window
 * reports, its error and its lint.
 */
import type { PanelMount } from '../../../shared/panels/panelMounts.ts';
import type { PlaceAnswer, PlacedPanel } from './liveBuilds.ts';

/** What a crewmate reads back of the panels that it placed. */
export function placeWords(answer: PlaceAnswer): string {
  if (!answer.ok) return `Nothing was placed: ${answer.reason}.`;
  return answer.panels.map(panelWords).join('\n\n');
}

function panelWords({ id, title, placed, mount, last, error, lint }: PlacedPanel): string {
  // Without a fresh mount the words fall back on the last known one, which may be null. For a
  // panel that wasn't placed, the window's word is left out.
  const stands = placed
    ? [`${id} "${title}" is placed.`, mount ? mountWords(mount) : unansweredWords(last)]
    : [`${id} is not placed, and its rail keeps what it had.`];
  // Parts that are empty or null drop out, so a panel without error or lint takes one line.
  return [
    stands.join(' '),
    error && `Its error: ${error}`,
    lint && `The lint of its sources. Mend each line that says refuse:\n${lint}`,
  ]
    .filter(Boolean)
    .join('\n');
}

function unansweredWords(last: PanelMount | null): string {
  const before = last ? ` The last that it said of this panel: ${mountWords(last)}` : '';
  return `The window did not answer for it.${before}`;
}

function mountWords({ state, rail, why, size }: PanelMount): string {
  // Brings the end of the sentence along: without a why, "Its page failed" closes with a full
  // stop.
  const reason = why ? `: ${why}` : '.';
  const place = rail ? `the ${rail} rail` : 'its rail';
  switch (state) {
    case 'drawn':
      return size
        ? `The window draws it on ${place}, ${Math.round(size.width)} by ${Math.round(size.height)} pixels.`
        : `The window draws it on ${place}.`;
    case 'loading':
      return 'Its page has not answered yet.';
    case 'failed':
      return `Its page failed${reason}`;
    case 'folded':
      return `It stands on ${place}, folded to its header.`;
    case 'hidden':
      return 'The user has hidden it. Leave that to them.';
    case 'no-room':
      return `The window has no room for it on ${place} now: it waits there under More.`;
    case 'nothing-to-show':
      return `Its own code keeps it off the rail${reason}`;
    case 'refused':
      return `The window does not show it${reason}`;
  }
}
