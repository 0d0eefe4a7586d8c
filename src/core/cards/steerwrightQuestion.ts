import type { Card } from '../../shared/cards/card.ts';

/** Whether the card is an open one on which the steerwright asks the captain about the task. */
export function asksAbout(card: Card, task: string): boolean {
  const { author, actions, ended, taskId, relatedTaskIds = [] } = card;
  const isQuestion = author === 'steerwright' && actions.length > 0 && !ended;
  return isQuestion && [taskId, ...relatedTaskIds].includes(task);
}
