import type { CrewWorkForUpdate } from './crewWork.ts';

/** Told of each turn of the steerwright's that is over. */
export interface TurnEnds {
  subscribe(listener: () => void): () => void;
}

export interface Steerwright {
  /** Whether a turn of it runs. */
  isBusy(): boolean;
}

/** Also waits for the answer that the steerwright is giving as the crew has stopped. */
export function withSteerwright(
  crew: CrewWorkForUpdate,
  steerwright: Steerwright,
  turnEnds: TurnEnds,
): CrewWorkForUpdate {
  return {
    save: async (signal, waiting) => {
      const outcome = await crew.save(signal, waiting);
      if (outcome === 'withdrawn' || !steerwright.isBusy()) return outcome;
      waiting([]);
      const ended = Promise.withResolvers<void>();
      const endListening = turnEnds.subscribe(() => ended.resolve());
      signal.addEventListener('abort', () => ended.resolve());
      if (signal.aborted) ended.resolve();
      await ended.promise;
      endListening();
      // Some crewmate may have begun something by itself meanwhile.
      if (!signal.aborted) return crew.save(signal, waiting);
      crew.release();
      return 'withdrawn';
    },
    release: () => crew.release(),
    resuming: () => crew.resuming(),
  };
}
