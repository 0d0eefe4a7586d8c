import type { TaskRecord } from '../../../shared/records/task.ts';
import type { TaskActionLine } from '../../../shared/records/taskActivity.ts';
import { ConversationReadings } from './conversationReadings.ts';
import { actionWords } from './crewCalls.ts';
import type { KeptSessions } from './keptSessions.ts';

interface ActionsSoFar {
  readonly began: number;
  /** When the latest line was written. */
  time: number;
  readonly actions: TaskActionLine[];
}

/** What a crewmate did, call by call, in its own words. */
export class CrewActions {
  readonly #readings: ConversationReadings<ActionsSoFar>;

  /** Calls of the app's own tools are left out: the task's record tells what they did. */
  constructor(sessions: Pick<KeptSessions, 'read'>, appTools: Iterable<string>) {
    const isAppTool = new Set(appTools);
    this.#readings = new ConversationReadings(sessions, (soFar, line) => {
      soFar.time = line.at ?? soFar.time;
      if (line.kind !== 'call' || isAppTool.has(line.call.tool)) return;
      soFar.actions.push({ at: soFar.time, text: actionWords(line.call) });
    });
  }

  /** The oldest first. A call that names no time happened with the one before it. */
  of(task: TaskRecord): Promise<readonly TaskActionLine[]> {
    const began = task.startedAt ?? task.createdAt;
    return this.#readings.read(task, {
      begin: () => ({ began, time: began, actions: [] }),
      goesOn: (soFar) => soFar.began === began,
      answer: ({ actions }) => [...actions],
    });
  }
}
