/*
 * Makes the board follow the cards: an event on 'amx:cards' asks it for a push, other channels are
 * ignored, and the subscription ends with `closing`.
 */
import type { CoreEventBus, CoreEventSink } from '../events.ts';
import type { TaskProtocol } from './taskProtocol.ts';

export interface StartedBoard {
  readonly taskBoard: Pick<TaskProtocol, 'cardsChanged'>;
  readonly events: Pick<CoreEventBus, 'subscribe'>;
  readonly closing: AsyncDisposableStack;
}

export function startBoard({ taskBoard, events, closing }: StartedBoard): void {
  const follow: CoreEventSink = (...[channel]) => {
    if (channel === 'amx:cards') taskBoard.cardsChanged();
  };
  closing.defer(events.subscribe(follow));
}
