import { FEEDBACK_CARD, INTEGRATION_CARD, READER_CARD } from '../../shared/cards/ids.ts';
import type { CommandPart } from '../axi/createAxi.ts';
import type { CardActions } from '../cards/cardActions.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import type { SavedOutsideData } from '../integrations/outsideWords/savedOutsideData.ts';
import type { PersonalExtensions } from '../personal/extensions/personalExtensions.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { FeedbackHost } from './feedback/feedbackHost.ts';
import { feedbackOps } from './feedback/feedbackOps.ts';
import type { IntegrationAsks } from './integrationAsks.ts';
import type { WriteAskSends } from './writeAskSends.ts';

export interface StartedOutside {
  readonly writeAskSends: WriteAskSends;
  readonly feedbackHost: FeedbackHost;
  readonly integrationAsks: IntegrationAsks;
  readonly commandsServe: (part: CommandPart) => void;
  readonly tasks: Pick<TaskService, 'get'>;
  readonly ticker: Pick<SessionClock, 'now' | 'register'>;
  readonly savedOutsideData: Pick<SavedOutsideData, 'deleting' | 'onDeleting'>;
  readonly personalExtensions: Pick<PersonalExtensions, 'subscribe'>;
  readonly closing: AsyncDisposableStack;
  readonly cardActions: Pick<CardActions, 'carriesOut' | 'serves'>;
}

/** Has the captain's clicks send what they held. */
export function startOutside(started: StartedOutside): void {
  const { writeAskSends, integrationAsks, feedbackHost, commandsServe, tasks, ticker, cardActions } = started;
  const { savedOutsideData, personalExtensions, closing } = started;
  cardActions.carriesOut('request_write', writeAskSends.requestWrite);
  cardActions.serves(FEEDBACK_CARD, ({ id, taskId = '' }) =>
    writeAskSends.feedbackCardOf(taskId, id.slice(FEEDBACK_CARD.length)),
  );
  commandsServe((taskId) => ({
    feedback: feedbackOps(feedbackHost, () => tasks.get(taskId), ticker.now),
  }));
  cardActions.serves(READER_CARD, ({ taskId = '' }) => writeAskSends.cardOf(taskId));
  cardActions.serves(INTEGRATION_CARD, (card) =>
    card.taskId === undefined ? integrationAsks.cardOf(card) : writeAskSends.cardOf(card.taskId),
  );
  integrationAsks.resume();
  const endOverdue = () => {
    integrationAsks.endKeptWords(ticker.now());
    integrationAsks.endLostPanels();
  };
  closing.defer(ticker.register('outside-asks', TICK_PERIOD_MS, endOverdue));
  closing.defer(personalExtensions.subscribe(() => integrationAsks.endLostPanels()));
  // The captain has all words from outside deleted, whatever their age.
  const deleting = () => savedOutsideData.deleting && integrationAsks.endKeptWords(Infinity);
  closing.defer(savedOutsideData.onDeleting(deleting));
  writeAskSends.resume().catch((error: unknown) => {
    console.error('[outside] What the last run left could not be carried on:', error);
  });
}
