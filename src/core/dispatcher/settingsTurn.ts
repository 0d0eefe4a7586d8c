import { AsyncLocalStorage } from 'node:async_hooks';
import { QueueOfOne, type QueuePlace } from '../common/queueOfOne.ts';

/** One change of the settings, in the queue that lets them through one at a time. */
interface SettingsTurn {
  readonly place: QueuePlace;
  /** Reads afresh what others may have changed while the turn had let go of its place. */
  readonly readAgain: () => Promise<void>;
  holdsPlace: boolean;
  said: string | undefined;
}

const turns = new AsyncLocalStorage<SettingsTurn>();

/**
 * Waits for a person, such as for the answer to a sign-in's question, without holding up other changes of the
 * settings. Outside of such a change it just waits.
 */
export async function whilePersonAnswers<Result>(wait: () => Promise<Result>): Promise<Result> {
  const turn = turns.getStore();
  if (!turn?.holdsPlace) return wait();
  turn.holdsPlace = false;
  try {
    return await turn.place.letGoWhile(wait);
  } finally {
    turn.holdsPlace = true;
    await turn.readAgain();
  }
}

/**
 * Words the running change's line in Activity, for an owner that alone knows what came of it, such as the scheduler.
 */
export function sayOfThisChange(words: string): void {
  const turn = turns.getStore();
  if (turn !== undefined) turn.said = words;
}

export function saidOfThisChange(): string | undefined {
  return turns.getStore()?.said;
}

export class SettingsQueue {
  readonly #queue = new QueueOfOne();

  /** Runs one change once those before it are done. A change that its handler makes in turn is part of it. */
  run<Result>(change: () => Promise<Result>, readAgain: () => Promise<void>): Promise<Result> {
    if (turns.getStore()?.holdsPlace) return change();
    return this.#queue.run(async (place) => {
      const turn: SettingsTurn = { place, readAgain, holdsPlace: true, said: undefined };
      try {
        return await turns.run(turn, change);
      } finally {
        turn.holdsPlace = false;
      }
    });
  }
}
