/*
 * Words what a captain's message points at, one line of text for each thing: the project filter,
 * the card on screen, a task, or a card that has ended. The exported functions don't call each
 * other, and they take records that the caller has already looked up. Lines about a card or a task
 * carry its id beside its title, so the reader can name the exact record.
 */
import { bodyShape } from '../../../shared/cardMarkup/bodyShape.ts';
import type { Card } from '../../../shared/cards/card.ts';
import type { PastCard } from '../../../shared/cards/thread.ts';
import { excerpt } from '../../../shared/common/cutText.ts';
import { type TaskRecord, taskHandle } from '../../../shared/records/task.ts';

/** The project filter that the captain's message was written under. */
export type ProjectFilter =
  'all' | { readonly key: string; readonly name: string; readonly onPhone?: boolean };

/** How much of the card on screen is told. */
const CARD_HINT_LIMIT = 80;

export function projectFilterLine(filter: ProjectFilter): string {
  const inWindow = "the project filter at the top of the captain's window";
  if (filter === 'all') {
    return `All projects - ${inWindow} shows every project, so nothing narrows new work, answers or actions`;
  }
  // A missing `onPhone` counts as the window.
  const { key, name, onPhone } = filter;
  const where = onPhone ? "the project filter on the captain's phone, which they wrote from" : inWindow;
  return (
    `${key} "${name}" - ${where}. What decides a message's project, strongest first: a project, repository or task ` +
    'their words name; the card they replied under; the shown record or card; this filter. Where nothing stronger ' +
    `names one, new work goes in ${key}, answers cover ${key}'s work and say how much waits elsewhere, and actions on ` +
    `many tasks act on ${key}'s alone and name what they left out. Say in a few words when the filter decided ` +
    'something they did not say. Never change the filter; only the captain does'
  );
}

/** The card on screen, without a body that is something to look at rather than to read. */
export function visibleCardHint({ id, title, body, actions }: Card): string {
  const kind = actions.length === 0 ? 'note' : 'decision';
  const card = `maybe on screen, a hint only, not necessarily the topic: card ${id} (${kind}) "${title}"`;
  // A styled or playable body, like an empty one, leaves just the title. Otherwise the excerpt is
  // cut from the raw markup, so an opening `<p>` stays in it.
  const { styled, playable } = bodyShape(body);
  return styled || playable || body === '' ? card : `${card}: ${excerpt(body, CARD_HINT_LIMIT)}`;
}

export function aboutTask(task: TaskRecord, from: 'record' | 'card'): string {
  const { id, title, status } = task;
  const why = from === 'record' ? 'the open card points at it' : 'the card on screen is about it';
  return `${taskHandle(task)} "${title}" (${status}) - task_id ${id}; ${why}`;
}

export function aboutPastCard(card: PastCard): string {
  // The time is written in UTC. `ending.at` has to be a valid time, since `toISOString` throws a
  // RangeError on an invalid date.
  const closed = new Date(card.ending.at).toISOString();
  const task = card.taskId === undefined ? '' : `, about task_id ${card.taskId}`;
  return `past card ${card.id} "${card.title}" (${endingWords(card)}) - closed ${closed}${task}`;
}

/**
 * Keyed by `ending.how`. `chose` has no entry because `endingWords` handles it before the lookup,
 * and a key that is not here reads as plain "Closed".
 */
const ENDINGS: Readonly<Record<string, string>> = {
  closed: 'Closed without choosing',
  'author-withdrawal': 'Withdrawn by its author',
  'signed-off': 'Signed off by your steerwright',
  'host-withdrawal': 'Taken down by the app',
  'task-retired': 'Taken down when the task ended',
};

/** How a card ended. What a script in its body chose, its author chose. */
function endingWords({ ending, actions, author }: PastCard): string {
  if (ending.how !== 'chose') return ENDINGS[ending.how] ?? 'Closed';
  // An action that is no longer among the card's actions is told by its id. With the action `one`
  // labelled "One", a choice by the captain reads "You chose One".
  const label = actions.find(({ id }) => id === ending.actionId)?.label ?? ending.actionId ?? '';
  if (ending.by === 'captain') return `You chose ${label}`;
  return author === 'crewmate' ? `Its crewmate chose ${label}` : `Your steerwright chose ${label}`;
}
