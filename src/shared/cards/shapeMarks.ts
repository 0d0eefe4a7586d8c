import type { WorkShape } from '../records/workShape.ts';
import type { Card } from './card.ts';

export interface ShapedTasks {
  get(taskId: string): { readonly shape?: WorkShape | null | undefined } | null | undefined;
}

/** Whether a crewmate's card answers something quick. Its task's work tells, never the card's own words. */
export function isQuickCard(
  tasks: ShapedTasks,
  { author, taskId }: Pick<Card, 'author' | 'taskId'>,
): boolean {
  const shape = author === 'crewmate' && taskId !== undefined && tasks.get(taskId)?.shape;
  return shape ? isQuickAnswer(shape) : false;
}

/** Whether the work only looks something up or explains what is there. */
export function isQuickAnswer(shape: WorkShape): boolean {
  return shape.kind === 'retrieval' && (shape.deliverable ?? 'answer') === 'answer';
}
