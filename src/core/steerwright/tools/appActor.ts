import type { SteerwrightActor } from '../../../shared/actions/actor.ts';
import { ownWordsOf } from '../../../shared/records/ask.ts';
import { saysWithin } from '../../common/plainWords.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { SteerwrightTurn } from '../turn.ts';

/** Who asks when a turn asks something of the app. */
export function appActor({ typedByNow, origin }: SteerwrightTurn): SteerwrightActor {
  if (typedByNow.length > 0) return { kind: 'steerwright', wake: 'captain' };
  if (origin === 'captain-turn') return { kind: 'steerwright', wake: 'captain-choice' };
  return { kind: 'steerwright', wake: origin === 'scheduled' ? 'scheduled' : 'other' };
}

/** Whether the captain typed these words in a message that the turn has read, and stands by them. */
export function isTyped(...asked: Parameters<typeof messageTyped>): boolean {
  return messageTyped(...asked) !== undefined;
}

/**
 * The message of the captain's that the turn has read and that holds these words. What a button says, what a card's script or
 * a crewmate claims, and what stood in an earlier turn are no such words.
 */
export function messageTyped(
  words: string,
  { typedByNow }: Pick<SteerwrightTurn, 'typedByNow'>,
  capture: Pick<TaskService['capture'], 'getAsk'>,
): string | undefined {
  const messages = typedByNow.flatMap((askId) => capture.getAsk(askId) ?? []).map(ownWordsOf);
  // A model quotes with other marks, cases and breaks than were typed.
  return messages.find((message) => saysWithin(message, words));
}
