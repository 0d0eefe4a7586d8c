import type { SteerwrightActor } from '../../../shared/actions/actor.ts';
import { ownWordsOf } from '../../../shared/records/ask.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { SteerwrightTurn } from '../turn.ts';

/** Who asks when a turn asks something of the app. */
export function appActor({ typedByNow, origin }: SteerwrightTurn): SteerwrightActor {
  if (typedByNow.length > 0) return { kind: 'steerwright', wake: 'captain' };
  if (origin === 'captain-turn') return { kind: 'steerwright', wake: 'captain-choice' };
  return { kind: 'steerwright', wake: origin === 'scheduled' ? 'scheduled' : 'other' };
}

/** Scripts that put no space between words. */
const UNSPACED = /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}\p{sc=Thai}]/u;

/**
 * Whether the captain typed these words in a message that the turn has read, and stands by them. What a button says, what a card's script or
 * a crewmate claims, and what stood in an earlier turn are no such words.
 */
export function isTyped(
  words: string,
  { typedByNow }: Pick<SteerwrightTurn, 'typedByNow'>,
  capture: Pick<TaskService['capture'], 'getAsk'>,
): boolean {
  const wanted = plain(words);
  if (wanted === '') return false;
  return typedByNow.some((askId) => {
    const ask = capture.getAsk(askId);
    if (ask === undefined) return false;
    const typed = plain(ownWordsOf(ask));
    return UNSPACED.test(wanted) ? typed.includes(wanted) : ` ${typed} `.includes(` ${wanted} `);
  });
}

/** Words alone, since a model quotes with other marks, cases and breaks than were typed. */
function plain(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim();
}
