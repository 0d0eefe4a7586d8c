/*
 * Turns the load and task lists of computers into wording for one task: a line on its use, and one
 * for each of its heavy runs. Missing lists count as empty while entries are collected, and a
 * separate check keeps "nothing runs" apart from "not read".
 */
import { formatNumber } from '../i18n/language.ts';
import {
  resourceLoadRunning,
  resourceLoadWaitsCpu,
  resourceLoadWaitsMemory,
  resourceLoadWaitsReading,
  resourceLoadWaitsTurn,
  resourceNothingRuns,
  resourceUnread,
  resourceUseWords,
} from '../i18n/messages.ts';
import type { LoadRun, LoadWait } from '../records/load.ts';
import type { ComputerResourcesView, TaskUse } from '../records/resources.ts';

const GB = 1024 ** 3;

/**
 * The Record type demands an entry for every kind of wait, so a new kind without wording doesn't
 * compile.
 */
const WAITS: Readonly<Record<LoadWait, (fills: { cpu: string; memory: string }) => string>> = {
  cpu: resourceLoadWaitsCpu,
  memory: resourceLoadWaitsMemory,
  turn: resourceLoadWaitsTurn,
  reading: resourceLoadWaitsReading,
};

/** What one task uses of its computer, and how its heavy runs stand. */
export function taskResourceWords(
  {
    computers,
  }: { readonly computers: readonly Pick<ComputerResourcesView['computers'][number], 'load' | 'tasks'>[] },
  taskId: string,
): {
  readonly use: string;
  readonly runs: readonly { readonly id: string; readonly words: string }[];
} {
  const runs = computers.flatMap(({ load = [] }) => load.filter((run) => run.taskId === taskId));
  // The first match is taken; use is not summed across computers.
  const use = computers.flatMap(({ tasks = [] }) => tasks.filter((one) => one.taskId === taskId))[0];
  // One list is enough to count as read, even an empty one.
  const isRead = computers.some(({ tasks }) => tasks !== undefined);
  return {
    use: use ? wordsOf(use) : isRead ? resourceNothingRuns() : resourceUnread(),
    runs: runs.map((run) => ({ id: run.id, words: loadRunWords(run) })),
  };
}

function wordsOf({ cpuCores, residentBytes }: TaskUse): string {
  return resourceUseWords({
    cpu: cpuCores === undefined ? '–' : oneDecimal(cpuCores),
    memory: oneDecimal(residentBytes / GB),
  });
}

function loadRunWords({ state, waitsFor, demand }: LoadRun): string {
  const fills = { cpu: oneDecimal(demand.cpu), memory: oneDecimal(demand.memoryBytes / GB) };
  // A run that isn't running and gives no reason is worded as waiting for its turn.
  return (state === 'running' ? resourceLoadRunning : WAITS[waitsFor ?? 'turn'])(fills);
}

/**
 * Rounds before formatting: 0.25 becomes 2.5, then 3, then 0.3.
 */
function oneDecimal(value: number): string {
  return formatNumber(Math.round(value * 10) / 10);
}
