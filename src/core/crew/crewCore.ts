import type { TurnImage } from '../../shared/records/attachment.ts';
import type { PendingSettle, TaskActor, TaskRecord } from '../../shared/records/task.ts';
import type { TaskShell } from '../processes/hostEnv.ts';
import type { ModelSession, SessionEvent } from '../session/contract.ts';
import type { TaskClose } from '../tasks/closes.ts';
import type { CrewmateToolDelegate, ReportDeclaration } from '../tools/crewmateToolDelegate.ts';
import type { WakeBody } from '../wakes/wake.ts';
import type { BackgroundJob } from './backgroundWork.ts';

/*
 * What the crew's members share: the live record of each crewmate, and the calls that they make to one another. A member
 * takes a host of the few calls it needs, by these types, and never another member's module.
 */

/** A steer that was handed into a running turn, until the turn has read it. */
export interface UnreadSteer {
  /** Its words as the session was handed them. */
  readonly text: string;
  readonly since: number;
  /** Its row on the task's lane, which stays there until the words are read. */
  readonly row: number;
  /** The steerwright has heard that the turn didn't read it. */
  woken?: true;
}

/** What the last report that asked the steerwright to act, in the middle of a turn, told it. */
export interface RelayWoken {
  readonly request: string;
  readonly report: string;
  readonly at: number;
  /** How many follow-ups the turn had filed, and taken back, by then. */
  readonly filed: number;
  readonly withdrawn: number;
  readonly recovery?: string;
}

/** A report as it was taken from a turn. */
export interface TurnReport {
  readonly at: number;
  readonly text: string;
  readonly declared: ReportDeclaration;
}

/** One turn of a crewmate, from its first prompt on. Its end is heard more than once and handled once, on this object. */
export interface CrewTurn {
  readonly startedAt: number;
  /** The rows of the task's lane that it has taken in. */
  readonly rows: Set<number>;
  /** When its session last told anything. */
  lastEventAt: number;
  /** The ids of the tasks that it filed, and of those that were taken back. */
  readonly filed: Set<string>;
  readonly withdrawn: Set<string>;
  readonly cards: Set<string>;
  /** The last report that it made by a call of the tool. */
  report?: TurnReport;
  relay?: RelayWoken;
  /** The client began it by itself, without a prompt. */
  ownAccord?: true;
  /** The model has begun to answer, so it has read what the turn carries. */
  answering?: true;
  /** When its model was last asked, with all that the turn had been told by then. */
  askedAt?: number;
  /** The words behind its last tool call, so far. */
  closingText?: string;
  /** Why the provider failed it. */
  failure?: Extract<SessionEvent, { type: 'turn_failed' }>;
  /** Somebody stopped it. */
  interrupted?: true;
  /** It was stopped after its last call, to go on later: its task passed its cost limit, or the app is updated. */
  stoppedSafely?: true;
  /** Nothing is handed into it any more. */
  ended?: true;
  /** The rows of the steers that it didn't read, known once it has ended. */
  unread?: readonly number[];
  /** What its end means is on the record. */
  kept?: true;
  /** The last event of it that another computer told. */
  heardTo?: number;
  /** The event after which the steerwright heard that the turn is quiet. */
  quietTold?: number;
  /** The steerwright heard how long it goes on. */
  lengthTold?: true;
}

/** The live record of one task's crewmate, from its conversation's opening to its close. */
export interface TaskRuntime {
  readonly taskId: string;
  /** As the steerwright knows the crewmate: "crewmate 1". */
  readonly label: string;
  readonly session: ModelSession;
  readonly accountId: string | undefined;
  readonly unread: UnreadSteer[];
  turn?: CrewTurn;
  /** What its runtime says that it runs in the background, without a break since its start. */
  clientJob?: BackgroundJob;
  /** The conversation knows nothing of an earlier one, until a turn has told it. One that was renewed follows on work. */
  fresh?: 'first' | 'renewed';
  /** An abort is under way: nothing is served and nobody opens another conversation. */
  stopping?: true;
}

export type CrewTasks = ReadonlyMap<string, TaskRuntime>;

/** Who said a crewmate's words, and through what. */
export interface SteerSource {
  readonly actor: 'steerwright' | 'captain' | 'supervisor';
  readonly via: string;
  /** The steerwright's decision that it acts on. */
  readonly decision: string | null;
  readonly cardId: string | null;
}

/** The supervisor's own notices to a crewmate: neither the captain's words nor the steerwright's. */
export const SUPERVISOR_STEER: SteerSource = {
  actor: 'supervisor',
  via: 'supervisor',
  decision: null,
  cardId: null,
};

/** Where a steer's words went. They are on the task's lane in any case. */
export type SteerDelivery =
  'mid-turn' | 'recorded-sending' | 'recorded-queued' | 'recorded-held' | 'after-files';

/** What keeps a task's lane from being served. */
export type LaneHold =
  | {
      readonly kind: 'cost-limit';
      readonly holder: string;
      readonly limitUsd: number;
      readonly cardId: string;
    }
  /** The app is about to end, and every lane waits for its new version. */
  | { readonly kind: 'app-update' }
  | { readonly kind: 'model'; readonly cause: 'unread' | 'update' | 'none' };

/** Words that the steerwright wants an answer to. */
export interface SteerRequest {
  /** The captain's message that they are asked for. */
  readonly message: string;
  /** Called within the write that keeps the words, with the id that their answer will name. */
  readonly kept: (requestId: string) => void;
}

export interface SteerOptions {
  readonly request?: SteerRequest | undefined;
  readonly source?: Partial<SteerSource>;
  /** Answers once the words are recorded, without waiting for the turn to take them. */
  readonly behind?: boolean;
}

export interface CrewSteering {
  /** Rejects with a sentence when the task can't be steered any more. */
  steerCrewmate(
    taskId: string,
    words: string,
    actor: 'steerwright' | 'captain',
    options?: SteerOptions,
  ): Promise<SteerDelivery>;
  steerInternal(taskId: string, wake: WakeBody, source?: SteerSource): Promise<SteerDelivery>;
  /** Writes words on the lane within its caller's own write, and answers what hands them over once that is kept. */
  keep(taskId: string, body: WakeBody, source: SteerSource): (behind?: boolean) => Promise<SteerDelivery>;
  steerFromCrewmateTab(
    taskId: string,
    text: string,
    pictures?: readonly TurnImage[],
  ): Promise<{ readonly ok: boolean; readonly text?: string }>;
  heldSteerText(taskId: string, hold: LaneHold): string;
}

export interface InterruptSource {
  readonly actor: 'steerwright' | 'captain';
  readonly via: string;
  readonly decision: string | null;
}

export interface CrewConversations {
  /**
   * Opens the task's first conversation on what its dispatch recorded: working copy, account, model, and as `difficulty`
   * the level that the model was found at. The brief is the first row of the task's lane by then, and the first turn
   * serves it. Nothing is left behind when it rejects.
   */
  open(task: TaskRecord): Promise<TaskRuntime>;
  /**
   * Opens the task's conversation again, or answers the one that is open. Answers nothing for a task that isn't under way,
   * and while no account can serve it.
   */
  resumeTask(taskId: string): Promise<TaskRuntime | undefined>;
  /** Settles once the runtime has confirmed the stop; a cancel also ends the task. */
  interruptCrewmate(
    taskId: string,
    mode: 'interrupt' | 'cancel',
    source: InterruptSource,
    closing?: string,
  ): Promise<void>;
  /** Lets the conversation go and keeps the task. */
  releaseConversation(taskId: string): Promise<boolean>;
  conversationHeld(taskId: string): boolean;
  conversationBusy(taskId: string): boolean;
  accountHasActiveTurns(accountId: string): boolean;
}

export interface CrewTurnTaking {
  /** Whether the lane may be served now: nothing prepares, opens, runs, stops or holds the crewmate. */
  mayServe(taskId: string): boolean;
  /** Serves what is due on the task's lane as its crewmate's next turn, if the lane may be served now. */
  serveLane(taskId: string): Promise<void>;
}

/** Takes what crewmates report, and decides who hears of it. The turn is that of the task's live record. */
export interface CrewReports {
  /**
   * Answers what the report tool tells the crewmate, also `alongside` in the write of the report; rejects, with nothing
   * recorded, with what it must mend first.
   */
  take(
    taskId: string,
    text: string,
    summary: string | undefined,
    declared: ReportDeclaration | undefined,
    alongside?: (answer: string) => void,
  ): Promise<string>;
  /**
   * Sorts what a turn reported that ended by itself: its last call, else its closing text, the words of its last message
   * after its last tool call. `alongside`, such as the rows' `ack`, is written with the sort and its wake, or not at all.
   */
  turnEnded(taskId: string, closingText: string | undefined, alongside?: () => void): void;
  /**
   * Records why a turn failed at its provider, once its rows are released, and answers the report that it had made by then,
   * for `outageFailedWake`.
   */
  turnFailed(taskId: string, problem: string): string | undefined;
  /** Opens the crewmate's next turn when the one before failed after it had reported; nothing otherwise. */
  openingNote(taskId: string): string | undefined;
  /** A clock pass: wakes the crewmates that asked to look again by now at what they wait for. */
  wakeCheckBacks(now: number): void;
  /** Rejects unless the captain approved an effect of the task's validation, which an outside write carries out. */
  consumeValidationEffect(taskId: string, effect: string): Promise<void>;
}

export interface CrewWatching {
  sweepTaskLane(taskId: string, now: number): Promise<void>;
  deliverJobResult(taskId: string, wake: WakeBody): void;
}

/** What keeps a task's lane from being served although its crewmate is idle. */
export interface CrewHolds {
  laneHold(taskId: string): LaneHold | undefined;
}

/**
 * The tools that one member of the crew gives a task's crewmate. Each call reads the task's state afresh. `served` has what the
 * parts before this one gave, which it can stand before.
 */
export type CrewToolPart = (task: TaskRecord, served: CrewmateToolDelegate) => CrewmateToolDelegate;

/** What another area gives the shell of a task's crewmate, which works in the folder; asked as its conversation opens. */
export type CrewShellPart = (task: TaskRecord, cwd: string) => TaskShell | Promise<TaskShell>;

/** What another area adds to the brief of a task; nothing where it has nothing to say. */
export type CrewBriefPart = (taskId: string) => string | undefined;

export interface CrewStarting {
  /** Begins the starts of the queued tasks whose wait has ended. */
  sweepGates(now: number): void;
  /** Does so from now on whenever something closes; answers what ends that. */
  watchGates(): () => void;
  /** Does nothing when the task is being started already. */
  dispatchQueuedTask(taskId: string): Promise<void>;
  /** A refusal is words, never a rejection. */
  startQueuedNow(ref: string): Promise<string>;
  startAgain(
    taskId: string,
    actor?: TaskActor,
  ): Promise<
    | { readonly ok: true; readonly task: TaskRecord; readonly started: Promise<string> }
    | { readonly ok: false; readonly text: string }
  >;
}

/** What the crew awaits of the steerwright. */
export interface SteerwrightForCrew {
  /** Why the steerwright can't take a turn now, in the captain's words. */
  steerwrightCannotAnswer(): string | undefined;
  /** What the crewmate of a finished task still has to show, for the messages that its work answers. */
  answerSteps(taskId: string): readonly string[];
}

/** What the crew awaits of those who settle work. */
export interface SettlingForCrew {
  /** Closes begun work as done in the captain's name, and answers why that can't be. */
  closeDone(taskId: string): Promise<string | undefined>;
  /** Drops begun work in the captain's name, its pull request with it, and answers why that can't be. */
  requestDiscard(taskId: string): Promise<string | undefined>;
  /** The same with all its parts. */
  dropWhole(taskId: string): Promise<string | undefined>;
  /** The captain's words hold the merges that they approved; answers the number that they go by there. */
  holdForGuidance(taskId: string): number | undefined;
  /**
   * Whether the task's change is on its way in: its merge runs now, or is approved and waits for what ends without its
   * crewmate.
   */
  onItsWayIn(task: TaskRecord): { readonly delivering: boolean; readonly inLine: boolean };
  /** Nothing merges any more under an approval of the closed task's. */
  endApprovals(task: TaskRecord): void;
  /** Tells the captain what became of closed work, where nothing else does. */
  placeOutcome(task: TaskRecord): void;
}

/** The captain's Starts that the steerwright reads first. */
export interface CaptainStarts {
  /**
   * Called within the write of the end of a steerwright's turn, with the rows that it read. Answers those whose Starts that
   * settles, whatever became of the turn, and what is to be done once the write is kept.
   */
  turnEnded(
    rowIds: readonly number[],
    how: 'clean' | 'failed',
  ): { readonly finished: readonly number[]; readonly afterwards: () => void };
}

/** Ends a task whatever ended it: record, turn, jobs, conversation, cards and working copy, each once and in this order. */
export interface TaskEnding {
  /**
   * Closes the task, unless it is closed, and settles once its crewmate has ended; answers whether this closed it. What
   * takes longer to clear away, such as a stop that hangs, goes on by itself. `alongside` is written with the close, or
   * neither is.
   */
  end(taskId: string, close: TaskClose, alongside?: () => void): Promise<boolean>;
}

/** How the wait for a crewmate's turn ended. */
export type TurnWait = { readonly ended: true } | { readonly ended: false; readonly reason: string };

/** Has a settle wait for the crewmate. Nothing may be merged into work that a turn still changes. */
export interface TurnLease {
  /**
   * Keeps the settle on the task's record and answers once no turn runs. No other one begins as long as it stands there:
   * whoever settles takes it away.
   */
  waitForTurnEnd(taskId: string, pending: PendingSettle): Promise<TurnWait>;
}

/**
 * The matter (`ref`) of the one row that a task's brief has on its lane. While it lies there, nothing else of the lane is
 * served without it, and it goes first.
 */
export const BRIEF_REF = 'brief';

/** Why a task gets no crewmate, or its crewmate no further turn, while nothing can serve it. */
export const NO_MODEL_NOW =
  'No signed-in model can take this task now. Check your accounts and their allowance in Settings → Intelligence.';
