import type { StageOrbits } from '../../../shared/stage/orbitFrame.ts';
import { StageClock } from '../../../shared/stage/stageClock.ts';
import { shellStore } from '../state/shell.ts';
import { HomeCharacter } from './homeCharacter.ts';

/**
 * What lives on the stage of this page. It stands outside all that is drawn of it: the window is drawn anew when its
 * language changes, and the steerwright, its crew and the music go on.
 */
export interface LiveStage {
  readonly clock: StageClock;
  readonly character: HomeCharacter;
  /** Absent while nothing tells the page who is out. */
  orbits?: StageOrbits;
  player?: StagePlayer;
}

export interface StagePlayer {
  readonly isPlaying: boolean;
}

const clock = new StageClock();

export const liveStage: LiveStage = {
  clock,
  character: new HomeCharacter(clock.now, shellStore.getState().steerwrightFoldings),
};
