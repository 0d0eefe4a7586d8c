import { DECLINE_ACTION_ID } from '../../shared/cards/actions.ts';
import type { Card } from '../../shared/cards/card.ts';
import { isQuickAnswer } from '../../shared/cards/shapeMarks.ts';
import type { CardObservationActor } from '../storage/cards/observation.ts';
import { TaskGraphRefusal } from '../tasks/refusals.ts';
import type { TaskService } from '../tasks/taskService.ts';

/** Whether what the task brings is an answer, which the captain accepts on a card. */
export function isAnswerTask(tasks: Pick<TaskService, 'get'>, taskId: string | undefined): boolean {
  const shape = taskId === undefined ? undefined : tasks.get(taskId)?.shape;
  return shape != null && (shape.deliverable === 'answer' || isQuickAnswer(shape));
}

/**
 * The captain's choice on a card that answers, or their no to everything that a card offers, accepts the answer and
 * closes its task. A put-off and a consent leave the work going. Work that delivers a change may be in the middle of it:
 * there the choice is kept, and whoever closes the task as answered rests on it. Called within the write of the choice.
 */
export function closeAnsweredTask(
  tasks: Pick<TaskService, 'capture' | 'close' | 'get'>,
  card: Card,
  actionId: string,
  by: CardObservationActor,
): boolean {
  const { taskId, author, answering, continues, actions } = card;
  if (taskId === undefined || author !== 'crewmate' || by !== 'captain' || continues) return false;
  const chosen = actions.find(({ id }) => id === actionId);
  const declined = chosen === undefined && actionId === DECLINE_ACTION_ID;
  if ((!answering && !declined) || chosen?.until) return false;
  if (isAnswerTask(tasks, taskId)) return closeAsAnswered(tasks, taskId);
  if (!declined && !chosen?.effect) tasks.capture.recordResultChosen(taskId, card.id);
  return false;
}

/** Answers whether the task closed; one with open parts goes on, and the captain's choice stands all the same. */
export function closeAsAnswered(tasks: Pick<TaskService, 'close'>, taskId: string): boolean {
  try {
    return tasks.close(taskId, { status: 'done', reason: 'answered', actor: 'captain' });
  } catch (error) {
    if (error instanceof TaskGraphRefusal) return false;
    throw error;
  }
}
