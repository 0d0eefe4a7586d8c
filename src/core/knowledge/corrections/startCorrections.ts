/*
 * Connects corrections to the running app: messages go to the consumer, presses on offers to the
 * cases, and a regular tick works off what waits. What an earlier run left needs no step of its
 * own, as the tick reads the saved lanes. Each subscription is undone through `closing`.
 */
import { CORRECTION_CARD } from '../../../shared/cards/ids.ts';
import type { CaptainWords } from '../../cards/captainWords.ts';
import type { CardActions } from '../../cards/cardActions.ts';
import type { SessionClock } from '../../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../../clock/ticker.ts';
import type { Listeners } from '../../common/listeners.ts';
import type { CoreEventBus } from '../../events.ts';
import type { CorrectionCases } from './correctionCases.ts';
import type { CorrectionConsumer } from './correctionConsumer.ts';

export interface StartedCorrections {
  readonly corrections: { readonly consumer: CorrectionConsumer; readonly cases: CorrectionCases };
  readonly captainWords: Pick<Listeners<[said: CaptainWords]>, 'subscribe'>;
  readonly cardActions: Pick<CardActions, 'serves'>;
  readonly events: Pick<CoreEventBus, 'subscribe'>;
  readonly ticker: Pick<SessionClock, 'register'>;
  readonly closing: AsyncDisposableStack;
}

/** Takes in what the captain writes from now on, and goes on with what an earlier run left. */
export function startCorrections(services: StartedCorrections): void {
  const { captainWords, cardActions, events, ticker, closing } = services;
  const { consumer, cases } = services.corrections;
  let isStopped = false;
  // Deferred first and so run last, since the stack undoes in reverse: no new words or ticks come
  // in by the time the consumer stops.
  closing.defer(() => {
    isStopped = true;
    return consumer.stop();
  });
  cardActions.serves(CORRECTION_CARD, (card) => cases.cardAgain(card));
  closing.defer(captainWords.subscribe((said) => consumer.take(said)));
  closing.defer(
    events.subscribe((...[channel]) => {
      if (channel === 'amx:decisions:changed') consumer.followSwitch();
    }),
  );
  closing.defer(
    ticker.register('correction-work', TICK_PERIOD_MS, async () => {
      await consumer.drain();
      // The drain can end because the app is closing. The sweep is then left out, and its cases
      // wait for the next start.
      if (!isStopped) cases.sweep();
    }),
  );
}
