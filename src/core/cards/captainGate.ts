import type { Card } from '../../shared/cards/card.ts';
import { isClosedTask } from '../../shared/records/task.ts';
import { isSignInGate } from '../tasks/signInGate.ts';
import type { TaskService } from '../tasks/taskService.ts';

/**
 * Keeps what holds a task in step with the cards about it: one that asks the captain something holds it, by the card's
 * id, until that card has left, and so does one that its crewmate says it waits on. One that waits for a sign-in stays
 * held, whatever its cards do.
 */
export function syncCaptainGate(
  tasks: Pick<TaskService, 'get' | 'placement'>,
  open: readonly Pick<Card, 'id' | 'taskId' | 'actions' | 'ended'>[],
  taskId: string,
): void {
  const task = tasks.get(taskId);
  if (task === undefined || isClosedTask(task) || isSignInGate(task.gate)) return;
  const declared = task.delivery?.captainWait?.cardId;
  const isDeclared = declared !== undefined && task.gate?.ref === declared;
  if (isDeclared && open.some(({ id, ended }) => id === declared && !ended)) return;
  const asking = open.find((card) => card.taskId === taskId && card.actions.length > 0);
  if (asking) tasks.placement.setGate(taskId, { kind: 'captain', ref: asking.id });
  else if (task.gate?.kind === 'captain' && task.gate.ref !== undefined)
    tasks.placement.setGate(taskId, null);
}
