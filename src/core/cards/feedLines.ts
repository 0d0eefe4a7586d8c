import { cardAskedUnder, cardToldInTab } from '../../shared/i18n/messages.ts';

/** What Activity says of the captain's reply under a crewmate's card; the words themselves stay in the thread. */
export function askedUnderCardLine(crewmate: string, title: string): string {
  return cardAskedUnder({ crewmate, title });
}

/** The same of a line typed in a task's Crewmate tab. */
export function toldInCrewmateTabLine(crewmate: string, title: string): string {
  return cardToldInTab({ crewmate, title });
}
