import type { Card } from '../../shared/cards/card.ts';
import { providerOf } from '../../shared/providers.ts';
import type { CardActions } from '../cards/cardActions.ts';
import { STEERWRIGHT_PICTURES_CARD_ID } from '../cards/hostCards.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import type { Listeners } from '../common/listeners.ts';
import { routeJobExit } from '../fanOuts.ts';
import type { JobExit } from '../jobs/jobManager.ts';
import { jobExitWake } from '../wakes/jobs.ts';
import type { SteerwrightAgent } from './agent.ts';
import { ANSWER_NOTICE_PREFIX } from './answers/answerDeliveryCheck.ts';
import { FAILURE_CARD_ID, failureCard } from './failedTurns.ts';
import { OFFERED_CARD, offeredCardAgain } from './offeredCard.ts';
import type { LocalSeatSetting } from './seat/localSeatSetting.ts';
import { isSeatCard } from './seat/pauseCards.ts';
import { warmUpRuntime } from './seat/warmUp.ts';

/** How often it is looked whether ended work left a message without its answer. */
const ANSWER_CHECK_MS = 60_000;

export interface StartedSteerwright {
  readonly steerwright: SteerwrightAgent;
  readonly localSeat: LocalSeatSetting | undefined;
  readonly cardActions: Pick<CardActions, 'serves' | 'takesChoicesOn'>;
  readonly cardResponses: Pick<Listeners<[card: Card, how: 'choice' | 'close']>, 'subscribe'>;
  readonly ticker: SessionClock;
  /** Tells the windows to read again what the steerwright thinks with. */
  readonly modelsChanged: () => void;
  readonly jobExits: Pick<Listeners<[exit: JobExit]>, 'subscribe'>;
  readonly closing: AsyncDisposableStack;
}

/** Hands the steerwright what is said and pressed on cards, and then has it serve its lane. */
export function startSteerwright(services: StartedSteerwright): void {
  const { steerwright, localSeat, cardActions, cardResponses, ticker } = services;
  const { modelsChanged, jobExits, closing } = services;
  closing.defer(cardResponses.subscribe((card, how) => steerwright.captainResponded(card, how)));
  cardActions.serves(ANSWER_NOTICE_PREFIX, ({ id }) =>
    steerwright.answerNotice(id.slice(ANSWER_NOTICE_PREFIX.length)),
  );
  cardActions.serves(FAILURE_CARD_ID, ({ body }) => failureCard(body, () => steerwright.retryConverse()));
  cardActions.serves(OFFERED_CARD, offeredCardAgain);
  cardActions.serves(STEERWRIGHT_PICTURES_CARD_ID, () => steerwright.unreadPicturesCard());
  cardActions.takesChoicesOn(isSeatCard, (click) => {
    const { afterwards, ...outcome } = steerwright.seatCardPressed(click);
    return {
      ...outcome,
      afterwards: async () => {
        await afterwards?.();
        modelsChanged();
      },
    };
  });
  localSeat?.apply().catch((error: unknown) => {
    console.error('[steerwright] The local seat could not be taken:', error);
  });
  const notifyOp: SteerwrightAgent['notifyOp'] = (wake, origin) => steerwright.notifyOp(wake, origin);
  closing.defer(jobExits.subscribe((exit) => routeJobExit(exit, { jobExitWake, notifyOp })));
  steerwright.start();
  if (providerOf(steerwright.modelRef()?.provider ?? '')?.backend === 'pi') void warmUpRuntime();
  closing.defer(() => steerwright.dispose());
  closing.defer(ticker.register('answers', ANSWER_CHECK_MS, () => steerwright.sweepAnswers()));
  closing.defer(ticker.register('steerwright-lane', TICK_PERIOD_MS, () => steerwright.pokeInbox()));
}
