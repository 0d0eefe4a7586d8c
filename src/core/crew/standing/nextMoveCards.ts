/*
 * Builds the two cards that offer the captain a start, from a task record and a start handler that
 * the caller supplies. Nothing is stored or looked up here: the texts come from `said`, and the
 * ids are derived from the task's id, so the same task gives the same card id each time.
 */
import { lastPartCardId, nextMoveCardId } from '../../../shared/cards/ids.ts';
import { said, saidMark } from '../../../shared/i18n/said.ts';
import { type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import type { ClickOwner } from '../../cards/cardClick.ts';
import type { HostCard } from '../../cards/hostCard.ts';
import type { BegunFacts } from '../../wakes/nextMove.ts';

/** Asks the captain about begun work that nothing starts. */
export function nextMoveCard(
  task: TaskRecord,
  start: ClickOwner,
  why: BegunFacts = { why: 'started-before' },
): HostCard {
  // Leaving returns an empty result, so no step follows from it; the work itself hangs on the
  // `start` handler passed in.
  return {
    id: nextMoveCardId(task.id),
    taskId: task.id,
    title: nextMoveCardTitle(task.title),
    meta: taskHandle(task),
    body: saidMark(reasonOf(why), 'p') + saidMark(said('crewNextMoveWords'), 'p'),
    actions: [
      { id: 'leave', label: said('crewNextMoveLeave'), press: () => ({}) },
      { id: 'start', label: said('crewNextMoveStart'), default: true, press: start },
    ],
  };
}

/**
 * The first reason needs no title. The other two name the task in `started`, and whatever isn't
 * `waited-on` by then gets the sibling wording.
 */
function reasonOf({ why, started }: BegunFacts) {
  const { title = '' } = started ?? {};
  if (why === 'started-before') return said('crewNextMoveStartedBefore');
  return why === 'waited-on'
    ? said('crewNextMoveWaitedOn', { title })
    : said('crewNextMoveSibling', { title });
}

export function nextMoveCardTitle(title: string) {
  return said('crewNextMoveTitle', { title });
}

/** Asks about a part that the captain stopped, once it is all that is left of its task. */
export function lastPartCard(
  task: TaskRecord,
  others: readonly Pick<TaskRecord, 'status'>[],
  start: ClickOwner,
): HostCard {
  const dropped = others.filter(({ status }) => status === 'dropped').length;
  // Whatever wasn't dropped counts as done, so callers must pass closed tasks. Of three others
  // with one dropped, the card says two done and one dropped; an empty list leaves out both lines.
  const done = others.length - dropped;
  return {
    id: lastPartCardId(task.id),
    taskId: task.id,
    title: said('crewLastPartTitle', { title: task.title }),
    meta: taskHandle(task),
    body: `${saidMark(said('crewLastPartWords'), 'p')}<ul>${[
      ...(done > 0 ? [said('crewLastPartDone', { count: done })] : []),
      ...(dropped > 0 ? [said('crewLastPartDropped', { count: dropped })] : []),
      said(task.status === 'open' ? 'crewLastPartWaiting' : 'crewLastPartInBacklog'),
    ]
      .map((line) => saidMark(line, 'li'))
      .join('')}</ul>`,
    actions: [
      { id: 'keep', label: said('crewLastPartKeep'), press: () => ({}) },
      { id: 'start', label: said('crewNextMoveStart'), default: true, press: start },
    ],
  };
}
