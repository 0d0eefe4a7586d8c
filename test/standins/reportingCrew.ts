/*
 * Puts a task "t1" into a running turn and lets a test send reports about it into a
 * `CrewReportIntake` over stores in one test database. The intake asks back through closures that
 * read the fields here, so a test sets `head`, `held` or `isJobRunning` and then calls `report` or
 * `end`. What came of it is read through `heard` and `sorts`. The stores and the intake share the
 * clock `world.tasks.now`, which `begin`, `report` and `end` move forward. The constructor opens
 * the first turn; after `end`, a further turn needs `begin`.
 */
import { appPathsFor } from '../../src/core/common/paths.ts';
import type { CrewTurn } from '../../src/core/crew/crewCore.ts';
import { CrewProofs } from '../../src/core/crew/reports/proofs.ts';
import { ReportedFiles } from '../../src/core/crew/reports/reportedFiles.ts';
import { CrewReportIntake } from '../../src/core/crew/reports/reports.ts';
import { DecisionStore } from '../../src/core/storage/decisionStore.ts';
import { InboxStore } from '../../src/core/storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../../src/core/storage/inbox/recipients.ts';
import type { NewTask } from '../../src/core/tasks/filing.ts';
import { renderWake } from '../../src/core/wakes/renderWake.ts';
import { QUIET_WITNESSES } from './quietOwners.ts';
import { TestCards } from './testCards.ts';
import { testFolder } from './testCore.ts';

const MINUTE_MS = 60_000;

/** A crewmate at work on task "t1", and everything that its reports reach. */
export class ReportingCrew {
  readonly world: TestCards;
  readonly inbox: InboxStore;
  readonly intake: CrewReportIntake;
  /**
   * The intake gets this very object from `runtimeOf`, so a turn that `begin` sets or `end`
   * deletes shows at its next lookup. Change it in place; don't replace it.
   */
  readonly crewmate: { label: string; turn?: CrewTurn } = {
    label: 'crewmate 1',
  };
  isJobRunning = false;
  /**
   * An arrow function, since it is handed over as a bare value and must still read `isJobRunning`
   * of this object at each call.
   */
  readonly backgroundWork = () => (this.isJobRunning ? [{ jobId: 'job', startedAt: 0 }] : []);
  /** The version that the crewmate has committed. */
  head = 'v1';
  /** What its working copy holds beyond the project. */
  held = { dirty: false, unlandedCommits: 0 };
  readonly paths;
  readonly files: ReportedFiles;

  constructor(t: { readonly after: (end: () => void) => void }, task: Partial<NewTask> = {}) {
    const world = new TestCards(t);
    const { service, db } = world.tasks;
    const now = () => world.tasks.now;
    this.world = world;
    this.paths = appPathsFor(testFolder(t));
    this.inbox = new InboxStore(db, now);
    this.files = new ReportedFiles({ paths: this.paths, tasks: service });
    this.intake = new CrewReportIntake({
      answerSteps: () => ['Show the answer on a note with answering set.'],
      now,
      tasks: service,
      cards: world.cards,
      inbox: this.inbox,
      decisions: new DecisionStore(db, now),
      broadcast: (event) => world.events.push(event),
      backgroundWork: this.backgroundWork,
      runtimeOf: (taskId) => (taskId === 't1' ? this.crewmate : undefined),
      isAccountHeld: () => false,
      owners: QUIET_WITNESSES,
      taskCopies: { heldWork: async () => this.held },
      reportedFiles: this.files,
      proofs: new CrewProofs({
        ...{ tasks: service, cards: world.cards, inbox: this.inbox, paths: this.paths, now },
        taskCopies: { branchHead: async () => this.head },
      }),
    });
    // Filed before it is claimed, because the claim finds the task by its id; the turn begins only
    // once both are done.
    world.tasks.file('t1', task);
    service.starts.claimForDispatch('t1');
    this.begin();
  }

  begin(): CrewTurn {
    this.world.tasks.now += MINUTE_MS;
    const startedAt = this.world.tasks.now;
    const turn = {
      startedAt,
      lastEventAt: startedAt,
      rows: new Set<number>(),
      filed: new Set<string>(),
      withdrawn: new Set<string>(),
      cards: new Set<string>(),
    };
    this.crewmate.turn = turn;
    return turn;
  }

  report(text: string, declared = {}): Promise<string> {
    // One millisecond for each report, so that two reports of a turn never bear the same time.
    this.world.tasks.now += 1;
    return this.intake.take('t1', text, undefined, declared);
  }

  /** The turn ends, as its session tells it. */
  end(closingText?: string): void {
    this.world.tasks.now += 1;
    this.intake.turnEnded('t1', closingText);
    this.world.closeOut();
    // Deleted last: while `turnEnded` runs, `runtimeOf` still has to give the turn that is ending.
    delete this.crewmate.turn;
  }

  /** What the steerwright is served. */
  heard(): readonly string[] {
    return this.inbox.pending(STEERWRIGHT_RECIPIENT).map(renderWake);
  }

  sorts(): readonly unknown[] {
    return this.world.tasks.db
      .prepare('SELECT rule FROM supervision_outcomes ORDER BY id')
      .all()
      .map(({ rule }) => rule);
  }
}
