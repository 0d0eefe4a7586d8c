import { READER_CARD } from '../../shared/cards/ids.ts';
import type { CardActions } from '../cards/cardActions.ts';
import type { WriteAskSends } from './writeAskSends.ts';

export interface StartedOutside {
  readonly writeAskSends: WriteAskSends;
  readonly cardActions: Pick<CardActions, 'carriesOut' | 'serves'>;
}

/** Has the captain's clicks send what they held. */
export function startOutside({ writeAskSends, cardActions }: StartedOutside): void {
  cardActions.carriesOut('request_write', writeAskSends.requestWrite);
  cardActions.serves(READER_CARD, ({ taskId = '' }) => writeAskSends.cardOf(taskId));
  writeAskSends.resume().catch((error: unknown) => {
    console.error('[outside] What the last run left could not be carried on:', error);
  });
}
