import type { CardActions } from '../cards/cardActions.ts';
import type { CrewToolPart } from '../crew/crewCore.ts';
import { READER_CARD } from './approvalCard.ts';
import type { WriteAskSends } from './writeAskSends.ts';

export interface StartedOutside {
  readonly writeAskSends: WriteAskSends;
  readonly outsideTools: CrewToolPart;
  readonly crewServes: (part: CrewToolPart) => void;
  readonly cardActions: Pick<CardActions, 'carriesOut' | 'serves'>;
}

/** Serves crewmates the tools that reach outside, and has the captain's clicks send what they held. */
export function startOutside({ writeAskSends, outsideTools, crewServes, cardActions }: StartedOutside): void {
  crewServes(outsideTools);
  cardActions.carriesOut('request_write', writeAskSends.requestWrite);
  cardActions.serves(READER_CARD, ({ taskId = '' }) => writeAskSends.cardOf(taskId));
  writeAskSends.resume().catch((error: unknown) => {
    console.error('[outside] What the last run left could not be carried on:', error);
  });
}
