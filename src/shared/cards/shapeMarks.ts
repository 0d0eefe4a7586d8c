import type { WorkShape } from '../records/workShape.ts';
import type { Card } from './card.ts';

/** The marks that a card wears from its task's work, never from its own words. */
export interface CardShapeMarks {
  readonly quick?: true;
  /** Its crewmate reads words from outside that may be meant to mislead it. */
  readonly unsafeData?: true;
}

export interface ShapedTasks {
  get(taskId: string): { readonly shape?: WorkShape | null | undefined } | null | undefined;
}

// Waits for its first caller.
export function cardShapeMarks(tasks: ShapedTasks, card: Pick<Card, 'author' | 'taskId'>): CardShapeMarks {
  if (card.author !== 'crewmate' || card.taskId === undefined) return {};
  const shape = tasks.get(card.taskId)?.shape;
  if (!shape) return {};
  return {
    ...(isQuickAnswer(shape) ? { quick: true } : {}),
    ...(shape.unsafe_data_reader === true ? { unsafeData: true } : {}),
  };
}

/** Whether the work only looks something up or explains what is there. */
export function isQuickAnswer(shape: WorkShape): boolean {
  return shape.kind === 'retrieval' && (shape.deliverable ?? 'answer') === 'answer';
}
