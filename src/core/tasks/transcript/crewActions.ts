import type { TaskRecord } from '../../../shared/records/task.ts';
import type { TaskActionLine } from '../../../shared/records/taskActivity.ts';
import { actionWords } from './crewCalls.ts';
import type { KeptSessions } from './keptSessions.ts';

/** What a crewmate did, call by call, in its own words. */
export class CrewActions {
  readonly #sessions: Pick<KeptSessions, 'read'>;
  readonly #appTools: ReadonlySet<string>;

  /** Calls of the app's own tools are left out: the task's record tells what they did. */
  constructor(sessions: Pick<KeptSessions, 'read'>, appTools: Iterable<string>) {
    this.#sessions = sessions;
    this.#appTools = new Set(appTools);
  }

  /** The oldest first. A call that names no time happened with the one before it. */
  async of(task: TaskRecord): Promise<readonly TaskActionLine[]> {
    const actions: TaskActionLine[] = [];
    let time = task.startedAt ?? task.createdAt;
    for await (const { lines } of this.#sessions.read(task)) {
      for (const line of lines) {
        time = line.at ?? time;
        if (line.kind !== 'call' || this.#appTools.has(line.call.tool)) continue;
        actions.push({ at: time, text: actionWords(line.call) });
      }
    }
    return actions;
  }
}
