// Waits for the crew on stage.

import type { MachineInputs, MachineSnapshot } from '../../../shared/stage/machineSnapshot.ts';
import type { StageOrbits } from '../../../shared/stage/orbitFrame.ts';
import { StageClock } from '../../../shared/stage/stageClock.ts';

/**
 * What lives on the stage of this page. It stands outside all that is drawn of it: the window is drawn anew when its
 * language changes, and crew and music go on.
 */
export interface LiveStage {
  readonly clock: StageClock;
  machine?: StageMachine;
  /** Absent while nothing tells the page who is out. */
  orbits?: StageOrbits;
  player?: StagePlayer;
}

export interface StageMachine {
  setInputs(inputs: MachineInputs, now: number): void;
  update(now: number): MachineSnapshot;
}

export interface StagePlayer {
  readonly isPlaying: boolean;
}

export const liveStage: LiveStage = { clock: new StageClock() };
