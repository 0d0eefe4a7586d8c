import type { CardAction } from '../../shared/cards/actions.ts';
import type { Card } from '../../shared/cards/card.ts';
import { labelOf } from '../../shared/cards/words.ts';
import { cardAskedUnder, cardToldInTab, feedYouChose } from '../../shared/i18n/messages.ts';
import type { ZwEvent } from '../../shared/records/event.ts';

/** What Activity says of a choice of the captain's. */
export function choseLine({ taskId }: Pick<Card, 'taskId'>, action: CardAction): ZwEvent {
  const text = feedYouChose({ choice: labelOf(action) });
  return { type: 'steerwright_note', text, ...(taskId !== undefined && { taskId }) };
}

/** What Activity says of the captain's reply under a crewmate's card; the words themselves stay in the thread. */
export function askedUnderCardLine(crewmate: string, title: string): string {
  return cardAskedUnder({ crewmate, title });
}

/** The same of a line typed in a task's Crewmate tab. */
export function toldInCrewmateTabLine(crewmate: string, title: string): string {
  return cardToldInTab({ crewmate, title });
}
