/*
 * Names the author of a card message: each known author maps to a message function, which is
 * called anew for every lookup.
 */
import type { CardMessage } from '../../../../shared/cards/thread.ts';
import {
  cardViewApp,
  cardViewCrew,
  cardViewSteerwright,
  cardViewYou,
} from '../../../../shared/i18n/messages.ts';

const WORDS: Readonly<Record<CardMessage['who'], () => string>> = {
  captain: cardViewYou,
  steerwright: cardViewSteerwright,
  crewmate: cardViewCrew,
  host: cardViewApp,
};

/** Who wrote a line, in a word. */
export function voiceWord(who: CardMessage['who']): string {
  return WORDS[who]();
}
