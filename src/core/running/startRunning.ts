/*
 * Registers a maker of operations that binds `load` to the asking task's id, while all tasks share
 * one line.
 */
import type { AxiArea } from '../axi/createAxi.ts';
import type { RunningArea } from './createRunning.ts';
import { loadOps } from './loadOps.ts';

export interface StartedRunning extends Pick<RunningArea, 'loadLine'>, Pick<AxiArea, 'commandsServe'> {}

export function startRunning({ loadLine, commandsServe }: StartedRunning): void {
  commandsServe((taskId) => ({ load: loadOps(loadLine.forTask(taskId)) }));
}
