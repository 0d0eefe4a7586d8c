/*
 * Builds the card that is put up once a task's spending has passed its limit. It only shapes data:
 * the amounts come from a saved hold, and the caller supplies what the buttons do. The card's id
 * follows from the task's id, so the code that withdraws a card needs no record of having raised
 * it.
 */
import { formatDollars } from '../../../shared/i18n/formats.ts';
import { said, saidMark } from '../../../shared/i18n/said.ts';
import { type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import type { ClickOwner } from '../../cards/cardClick.ts';
import type { HostCard } from '../../cards/hostCard.ts';
import type { CostHold } from '../../storage/costStore.ts';

/** How the ids of these cards begin; the rest is the held task's id. */
export const COST_CARD = 'card-cost-limit-';

/**
 * Raising and withdrawing both go through here; `t1` gives `card-cost-limit-t1`.
 */
export function costCardId(taskId: string): string {
  return COST_CARD + taskId;
}

export interface CostChoices {
  readonly allowMore: ClickOwner;
  readonly noLimit: ClickOwner;
  readonly stopHere: ClickOwner;
}

/** Asks the captain whether a task that passed its limit may spend more. */
export function costCard(
  task: Pick<TaskRecord, 'id' | 'key' | 'title'>,
  { spentUsd, limitUsd }: CostHold,
  { allowMore, noLimit, stopHere }: CostChoices,
): HostCard {
  // The sum as it stood when the hold was saved; calls that ran on since are not in it.
  const spent = formatDollars(spentUsd);
  const limit = formatDollars(limitUsd, 'short');
  return {
    id: costCardId(task.id),
    taskId: task.id,
    title: said('crewCostTitle', { task: taskHandle(task), limit }),
    meta: '',
    body: saidMark(said('crewCostWords', { title: task.title, spent }), 'p'),
    actions: [
      { id: 'allow-more', label: said('crewCostAllowMore'), default: true, press: allowMore },
      { id: 'no-limit', label: said('crewCostNoLimit'), press: noLimit },
      { id: 'stop-here', label: said('crewCostStopHere'), press: stopHere },
    ],
  };
}
