import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { CrewReports, CrewStarting, CrewTasks, TaskEnding } from './crewCore.ts';
import type { CrewFacts } from './facts.ts';
import type { HeldStarts } from './heldStarts.ts';
import type { CrewIntake } from './intake.ts';
import type { HostOperations } from './operations.ts';
import type { WorkPostures } from './posture.ts';
import type { CrewSessions } from './sessions.ts';
import type { CrewStarts } from './starts.ts';
import type { CrewSteer } from './steer.ts';
import type { CrewTurns } from './turns.ts';
import type { CrewWatch } from './watch.ts';

/** Each member owns one concern of the crew's work, and asks the others through what it is built over. */
export interface CrewMembers {
  /** The live crewmates. */
  readonly live: CrewTasks;
  readonly sessions: CrewSessions;
  readonly steer: CrewSteer;
  readonly turns: CrewTurns;
  readonly watch: CrewWatch;
  readonly reports: CrewReports;
  readonly ending: TaskEnding;
  readonly facts: CrewFacts;
  readonly postures: WorkPostures;
  readonly intake: CrewIntake;
  readonly starts: CrewStarts;
  readonly starting: CrewStarting;
  readonly heldStarts: HeldStarts;
  readonly operations: HostOperations;
}

export interface CrewSupervisorHost {
  readonly tasks: Pick<TaskService, 'listActive'>;
  readonly inbox: Pick<InboxStore, 'endOutage'>;
  readonly serves: (accountId: string) => boolean;
}

/** The one owner of every crewmate. Whoever reaches crew work does so through its members. */
export class CrewSupervisor {
  readonly members: CrewMembers;
  readonly #host: CrewSupervisorHost;
  /** The accounts that are known to serve. */
  readonly #serving = new Set<string>();

  constructor(members: CrewMembers, host: CrewSupervisorHost) {
    this.members = members;
    this.#host = host;
  }

  /** What backed off on an account that serves again is served at once. */
  accountChanged(accountId: string): void {
    const { tasks, inbox, serves } = this.#host;
    const served = this.#serving.has(accountId);
    if (!serves(accountId)) this.#serving.delete(accountId);
    else this.#serving.add(accountId);
    if (served || !serves(accountId)) return;
    for (const task of tasks.listActive()) {
      if (task.accountId !== accountId) continue;
      inbox.endOutage(task.id);
      void this.members.turns.serveLane(task.id);
    }
  }

  /** Ends every crewmate's conversation for a quit. */
  disposeAll(): Promise<void> {
    this.members.starts.stop();
    return this.members.sessions.disposeAll();
  }
}
