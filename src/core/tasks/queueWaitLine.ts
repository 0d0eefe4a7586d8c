/*
 * Puts the wait saved on a task into a sentence for people and agents. What the task waits for was
 * decided and dated when it changed, in `queueWait.ts`; here the saved `waitingOn` only picks the
 * message. The graph is asked just for the names of blocking tasks.
 */
import { formatList } from '../../shared/i18n/language.ts';
import {
  taskWaitDecision,
  taskWaitsCouldNotStart,
  taskWaitsDropped,
  taskWaitsForAllowance,
  taskWaitsForGo,
  taskWaitsForHold,
  taskWaitsForModel,
  taskWaitsForParts,
  taskWaitsForTasks,
  taskWaitsForTime,
  taskWaitsForTurn,
} from '../../shared/i18n/messages.ts';
import { type TaskRecord, taskHandle } from '../../shared/records/task.ts';
import { NO_MODEL_HOLD } from './gates.ts';
import type { TaskGraph } from './taskGraph.ts';

/** What an unstarted task waits for, in a sentence, and since when. */
export interface QueueWaitView {
  readonly line: string;
  readonly since: number;
}

/** Nothing for a task that has started, or that is starting. */
export function queueWaitLine(
  task: TaskRecord,
  graph: Pick<TaskGraph, 'waitingOn'>,
): QueueWaitView | undefined {
  const { waitingOn, waitingSince: since, createdAt } = task;
  // A wait saved without a time counts from the task's creation.
  return waitingOn === null ? undefined : { line: lineOf(task, waitingOn, graph), since: since ?? createdAt };
}

function lineOf(task: TaskRecord, waitingOn: string, graph: Pick<TaskGraph, 'waitingOn'>): string {
  const { id, gate, startNotice } = task;
  // A gate is saved as `gate:` with its kind, ref and end, which matches no case. It falls through
  // to the checks below, which read the gate on the task itself. A new kind of wait needs its own
  // case here, or it is worded as a hold.
  switch (waitingOn) {
    case 'tasks':
      return taskWaitsForTasks({ tasks: formatList(graph.waitingOn(id).map(prerequisite)) });
    case 'parts':
      return taskWaitsForParts();
    case 'failed-start':
      return taskWaitsCouldNotStart({ reason: startNotice?.reason ?? '' });
    case 'word':
      return taskWaitsForGo();
    case 'turn':
      return taskWaitsForTurn();
  }
  if (gate?.kind === 'captain') return taskWaitDecision();
  if (gate?.kind === 'at-time') return taskWaitsForTime();
  if (gate?.kind === 'quota-reset') return taskWaitsForAllowance();
  if (gate?.kind === NO_MODEL_HOLD) return taskWaitsForModel();
  // Other holds are told by their reason, or by their kind if they have none.
  return taskWaitsForHold({ reason: gate?.reason ?? gate?.kind ?? '' });
}

/** One that was dropped holds its waiter for good, and is never called ready. */
function prerequisite(blocker: TaskRecord): string {
  const key = taskHandle(blocker);
  return blocker.status === 'dropped' ? taskWaitsDropped({ key }) : key;
}
