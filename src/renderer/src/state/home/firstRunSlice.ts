import { newestAnswer } from '../../../../shared/common/newestAnswer.ts';
import type { SteerwrightApi } from '../../../../shared/pageApi.ts';
import type { CrewWord, FirstRunView } from '../../../../shared/records/firstRun.ts';
import { ignored } from '../../common/ignored.ts';
import type { Slice } from '../slice.ts';

export interface FirstRunSlice {
  readonly firstRun: FirstRunView | null;
  /** The first read of it has ended, one way or the other. */
  readonly firstRunSettled: boolean;

  readonly loadFirstRun: () => Promise<void>;
  /** The stage has taught a word of the crew, which is never taught again. */
  readonly noteCrewWord: (word: CrewWord) => Promise<void>;
}

export interface FirstRunApi {
  readonly app: Pick<SteerwrightApi['app'], 'fence' | 'firstRun' | 'noteCrewWord'>;
}

type Read = Pick<FirstRunSlice, 'firstRun' | 'firstRunSettled'>;

/** Whether the main message takes no words yet. */
export function mainInputHeld({ firstRun, firstRunSettled }: Read): boolean {
  return !firstRunSettled || firstRun?.gateOpen === true;
}

/** Whether the stage asks for something that the steerwright can think with, and so shows nothing else. */
export function isGateOpen({ firstRun, firstRunSettled }: Read): boolean {
  return firstRunSettled && firstRun?.gateOpen === true;
}

export const firstRunSlice: Slice<FirstRunSlice, FirstRunApi> = ({ set, get, api, now }) => {
  const newest = newestAnswer();
  return {
    firstRun: null,
    firstRunSettled: false,

    async loadFirstRun() {
      const counts = newest.begin();
      try {
        const firstRun = await api.app.firstRun();
        // The welcome card was pushed before this answer: the field never opens ahead of it.
        if (mainInputHeld(get()) && !firstRun.gateOpen) await api.app.fence().catch(ignored);
        if (counts()) set({ firstRun, firstRunSettled: true });
      } catch {
        set({ firstRunSettled: true });
      }
    },
    async noteCrewWord(word) {
      const { firstRun } = get();
      const taughtAt = word === 'working' ? 'workingWordAt' : 'idleWordAt';
      if (firstRun) set({ firstRun: { ...firstRun, [taughtAt]: now() } });
      const counts = newest.begin();
      const noted = await api.app.noteCrewWord(word).catch(() => null);
      if (noted && counts()) set({ firstRun: noted });
    },
  };
};
