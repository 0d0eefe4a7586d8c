/**
 * What is known of a task when somebody asks whose move it is. One gatherer reads them afresh from the task's record,
 * its delivery, the card stack, the lanes and the live crewmate; the report sort, the idle ladder and the work posture
 * all weigh the same set.
 */
export interface Witnesses {
  /** The captain's message in a thread of the crewmate's cards waits for its answer. */
  readonly threadAwaitingAuthor: boolean;
  /** The report asks the steerwright to act. */
  readonly needsSteerwright: boolean;
  /** Other work is held on this task. */
  readonly waitedOn: boolean;
  /** The report is the turn's closing text, not a call of the report tool. */
  readonly closingText: boolean;
  /** An open review's findings wait to be read by the steerwright. */
  readonly reviewReread: boolean;
  /** Recorded proof that nobody has read. */
  readonly proofUnread?: { readonly run: number; readonly head: string };
  /** A version of Careful work that no review has judged. */
  readonly carefulUnreviewed?: { readonly head: string };
  /** A card asks the captain, or they put one off until their own word. */
  readonly decisionCardOpen: boolean;
  readonly finishedCardUp: boolean;
  /** An answer is saved for the captain, whether or not a card shows it. */
  readonly answerReady: boolean;
  /** The report declares the work finished. */
  readonly finished: boolean;
  readonly finishedNoCard: boolean;
  /** The task waits on the captain, who has no card to answer. */
  readonly captainGateOwed: boolean;
  readonly filedFollowups: boolean;
  /** Begun work that stands in the backlog. */
  readonly inBacklog: boolean;
  /** The task waits on work that the steerwright must start. */
  readonly waitsOnUnstarted: boolean;
  readonly programPart: boolean;
  readonly internalStep: boolean;
  readonly moving: MovingWitnesses;
  /** Weighed only while the crewmate sits idle. */
  readonly idle: {
    readonly reviewOpen: boolean;
    readonly askedSteerwright: boolean;
    readonly workObservable: boolean;
  };
}

/** What goes on for a task without its crewmate's turn. */
export interface MovingWitnesses {
  readonly jobsRunning: boolean;
  /** The crewmate's next turn is about to read what lies on its lane. */
  readonly guidanceDue: boolean;
  readonly checksWatched: boolean;
  readonly deliverable: boolean;
  readonly pendingSettle: boolean;
  readonly timedWait: boolean;
  readonly mergeInLine: boolean;
  readonly waitsOnUnderway: boolean;
  readonly accountHeld: boolean;
  readonly outOfReach: boolean;
}

/** "captain": the steerwright is woken with the report. "routine": nobody is. */
export type ReportVerdict = 'captain' | 'routine';
