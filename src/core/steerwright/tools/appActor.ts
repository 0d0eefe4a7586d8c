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

/**
 * Whether the captain typed these words in a message that the turn has read, and stands by them. What a button says, what a card's script or
 * a crewmate claims, and what stood in an earlier turn are no such words.
 */
export function isTyped(
  words: string,
  { typedByNow }: Pick<SteerwrightTurn, 'typedByNow'>,
  capture: Pick<TaskService['capture'], 'getAsk'>,
): boolean {
  return typedByNow.some((askId) => {
    const ask = capture.getAsk(askId);
    // A model quotes with other marks, cases and breaks than were typed.
    return ask !== undefined && saysWithin(ownWordsOf(ask), words);
  });
}
