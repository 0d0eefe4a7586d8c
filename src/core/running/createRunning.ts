/*
 * Wires the process readers, the sampler and the load line into one unit around a single
 * `ComputerUse`. The load line and outside callers ask that same object, so they share its recent
 * look and its pending one.
 */
import { dataPath } from '../common/dataFolder.ts';
import type { AppPaths } from '../common/paths.ts';
import type { AgentPrograms } from '../processes/agentPrograms.ts';
import { LOAD_MARK, readProcesses } from '../processes/processReadings.ts';
import { findProcess } from '../processes/processTable.ts';
import { ComputerSampler } from './computerSampler.ts';
import { type ComputerLook, ComputerUse } from './computerUse.ts';
import { LoadLine } from './loadLine.ts';

export interface RunningGround {
  readonly paths: Pick<AppPaths, 'userData'>;
  readonly agentPrograms: AgentPrograms;
}

/** What runs on this computer for the crew, and what it costs. */
export function createRunning({ paths, agentPrograms }: RunningGround) {
  // One clock that never goes back serves both parts, so the `at` of a look can be compared with
  // the load line's own times.
  const now = () => performance.now();
  const use = new ComputerUse({
    ...{ sampler: new ComputerSampler(), readProcesses, now, wallClock: Date.now },
    ownerOfMark: (mark) => agentPrograms.ownerOfMark(mark),
  });
  const loadLine = new LoadLine({
    ...{ folder: dataPath(paths.userData, 'load'), look: () => use.look(), now, wallClock: Date.now },
    findProcess: (pid) => {
      const found = findProcess(pid, LOAD_MARK);
      return found && { pid, started: found.started, load: found.value, owner: agentPrograms.ownerOf(pid) };
    },
  });
  return {
    loadLine,
    /** What this computer does now. It is read while somebody asks, at most every few seconds. */
    lookAtComputer: async (): Promise<ComputerLook> => {
      const look = await use.look();
      // The load line is handed the look before the caller gets it, even when that look is a
      // shared one it has had before.
      loadLine.observe(look);
      return look;
    },
  };
}

export type RunningArea = ReturnType<typeof createRunning>;
