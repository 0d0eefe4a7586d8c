import type { PlacedSessions } from './placedSessions.ts';
import type { WorkComputers } from './workComputers.ts';

export interface StartedPlaced {
  readonly placedSessions: PlacedSessions;
  readonly workComputers: WorkComputers;
  readonly closing: AsyncDisposableStack;
}

/** From now on the computers that run work are met as they come. */
export function startPlaced({ placedSessions, workComputers, closing }: StartedPlaced): void {
  closing.defer(placedSessions.watch());
  closing.defer(workComputers.watch());
}
