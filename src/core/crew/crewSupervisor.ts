import type { AccountRecord } from '../../shared/records/account.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import type { ClosedCopies } from '../tasks/closedCopies.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { CrewHolds, CrewReports, CrewStarting, CrewTasks, TaskEnding, TurnLease } from './crewCore.ts';
import type { HostOperations } from './ending/operations.ts';
import type { CrewFacts } from './facts.ts';
import type { CostLimits } from './holds/costs.ts';
import type { CrewGates } from './holds/gate.ts';
import type { HoldRules } from './holds/holds.ts';
import type { CaptainOverrides } from './holds/overrides.ts';
import type { CrewUpdates } from './holds/updates.ts';
import type { ReportedFiles } from './reports/reportedFiles.ts';
import type { IdleLadder } from './standing/ladder.ts';
import type { NextMove } from './standing/nextMove.ts';
import type { WorkPostures } from './standing/posture.ts';
import type { CrewSignIns } from './standing/signIns.ts';
import type { CutOffWatch } from './standing/watchCutOffs.ts';
import type { CrewWatchdog } from './standing/watchdog.ts';
import type { HeldStarts } from './starting/heldStarts.ts';
import type { InPlaceWork } from './starting/inPlace.ts';
import type { CrewIntake } from './starting/intake.ts';
import type { CrewStarts } from './starting/starts.ts';
import type { CrewSessions } from './turns/sessions.ts';
import type { CrewSteer } from './turns/steer.ts';
import type { CrewTurns } from './turns/turns.ts';
import type { CrewWatch } from './turns/watch.ts';

/** Each member owns one concern of the crew's work, and asks the others through what it is built over. */
export interface CrewMembers {
  /** The live crewmates. */
  readonly live: CrewTasks;
  readonly sessions: CrewSessions;
  readonly steer: CrewSteer;
  readonly turns: CrewTurns;
  readonly watch: CrewWatch;
  readonly watchdog: CrewWatchdog;
  readonly ladder: IdleLadder;
  readonly reports: CrewReports;
  readonly reportedFiles: ReportedFiles;
  readonly ending: TaskEnding;
  readonly lease: TurnLease;
  readonly facts: CrewFacts;
  readonly postures: WorkPostures;
  readonly gates: CrewGates;
  readonly holdRules: HoldRules;
  readonly nextMove: NextMove;
  readonly intake: CrewIntake;
  readonly starts: CrewStarts;
  readonly starting: CrewStarting;
  readonly heldStarts: HeldStarts;
  readonly operations: HostOperations;
  readonly overrides: CaptainOverrides;
  readonly costLimits: CostLimits;
  readonly updates: CrewUpdates;
  /** All that keeps lanes from being served. */
  readonly holds: CrewHolds;
  readonly inPlaceWork: InPlaceWork;
}

export interface CrewSupervisorHost {
  readonly tasks: Pick<TaskService, 'archive' | 'listActive' | 'listLive'>;
  readonly closedCopies: Pick<ClosedCopies, 'remove'>;
  readonly inbox: Pick<InboxStore, 'retryNow'>;
  readonly accounts: { readonly list: () => readonly Pick<AccountRecord, 'id'>[] };
  readonly serves: (accountId: string) => boolean;
  /** Whether another account than its own, which can't, serves the task now. */
  readonly isServedElsewhere: (task: TaskRecord) => boolean;
  readonly cutOffs: Pick<CutOffWatch, 'reconcileCutOffs'>;
  readonly signIns: Pick<CrewSignIns, 'served'>;
}

/** The one owner of every crewmate. Whoever reaches crew work does so through its members. */
export class CrewSupervisor {
  readonly members: CrewMembers;
  readonly #host: CrewSupervisorHost;
  /** The accounts that served when they were last looked at. */
  readonly #serving = new Set<string>();

  constructor(members: CrewMembers, host: CrewSupervisorHost) {
    this.members = members;
    this.#host = host;
    for (const { id } of host.accounts.list()) if (host.serves(id)) this.#serving.add(id);
  }

  accountChanged(accountId: string): void {
    // Whoever waits is still on the lanes now.
    this.#host.cutOffs.reconcileCutOffs();
    this.#serveAgain(accountId);
  }

  /** A clock pass: an allowance comes back at its time without a word. */
  reconcileCutOffs(): void {
    const { accounts, cutOffs } = this.#host;
    cutOffs.reconcileCutOffs();
    for (const { id } of accounts.list()) this.#serveAgain(id);
  }

  /** Drops every open task, and resolves once their crewmates have ended and their working copies went. */
  async dropAll(): Promise<void> {
    const { tasks, closedCopies } = this.#host;
    // A program's end, or that of a plan, can leave others behind that were filed meanwhile.
    for (let open = tasks.listLive(); open.length > 0; open = tasks.listLive()) {
      const ends = await Promise.allSettled(
        open.map(async ({ id, startedAt }) => {
          const reason = startedAt === null ? 'cancelled' : 'discarded';
          const close = { status: 'dropped', reason, actor: 'captain', leavesParts: true } as const;
          await this.members.ending.end(id, close);
          await closedCopies.remove(id);
        }),
      );
      // Whoever asked goes on after a failure: by then the work of all others is saved.
      const failed = ends.find((end) => end.status === 'rejected');
      if (failed) throw failed.reason;
    }
  }

  /** Stops every crewmate and removes all tasks for good; answers how many there were. */
  async purgeAllTasks(): Promise<number> {
    await this.dropAll();
    return this.#host.tasks.archive.purge();
  }

  /** Ends every crewmate's conversation for a quit. */
  disposeAll(): Promise<void> {
    this.members.starts.stop();
    return this.members.sessions.disposeAll();
  }

  /** What backed off is served at once when its account serves again, or another one that takes it over. */
  #serveAgain(accountId: string): void {
    const { tasks, inbox, serves, signIns, isServedElsewhere } = this.#host;
    if (!serves(accountId)) this.#serving.delete(accountId);
    else if (!this.#serving.has(accountId)) {
      this.#serving.add(accountId);
      for (const task of tasks.listActive()) {
        if (task.accountId !== accountId && !isServedElsewhere(task)) continue;
        signIns.served(task.id);
        inbox.retryNow(task.id);
        void this.members.turns.serveLane(task.id);
      }
    }
  }
}
