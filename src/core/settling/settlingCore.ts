import type { Card } from '../../shared/cards/card.ts';
import type { MergeWay } from '../../shared/forge/forgeKinds.ts';
import type { Said } from '../../shared/i18n/said.ts';
import type { BatchAnswer, BatchChange, BatchPlace, OpenBatch } from '../../shared/records/batch.ts';
import type { CheckReading, ChecksOverall } from '../../shared/records/changeChecks.ts';
import type { ChangePresentation, ChangePresentationRecord } from '../../shared/records/changeStory.ts';
import type {
  ApprovalState,
  MergeAuthorization,
  QueueApprovalRemoval,
} from '../../shared/records/mergeApproval.ts';
import type { RepoView } from '../../shared/records/repo.ts';
import type { MergeActor, TaskRecord } from '../../shared/records/task.ts';
import type { Delivery } from '../../shared/records/workShape.ts';
import type { TurnLease } from '../crew/crewCore.ts';
import type { Forge, ForgeChange } from '../forge/forge.ts';
import type { TaskClose } from '../tasks/closes.ts';
import type { SettleRefusal } from '../tasks/refusals.ts';
import type { DoneReason } from '../tools/crewToolDelegate.ts';

/*
 * What the members of settling ask of one another. They call each other in circles, so each takes the one host of the
 * group, `SettleServiceHost`, and calls a member when it is needed, never while it is built.
 */

/** Where a merge stopped. */
export type MergeStop =
  /** A last look refused: the approval ended, or what it rests on changed. */
  | 'withdrawn'
  | 'checks'
  /** The approved pull request is closed, and not merged. */
  | 'closed'
  /** The branch's open pull request is another one. */
  | 'identity'
  /** The branch is at another version than the approved one. */
  | 'moved'
  | 'conflict'
  /** A merge left, and what came of it isn't known yet. */
  | 'outcome'
  /** It waits in a line: the code host's, or the project's own. */
  | 'queue'
  | 'story'
  | 'name'
  /** A merge that may leave only once has left, and did not happen. */
  | 'spent';

/** What became of a settle, in words for whoever asked for it. */
export interface SettleOutcome {
  readonly ok: boolean;
  readonly text: string;
  readonly refusal?: SettleRefusal | undefined;
  /** A short reason in plain words, for the captain. */
  readonly plain?: string | undefined;
  readonly stop?: MergeStop | undefined;
  /** Another settle holds the task. */
  readonly contention?: true;
}

export type SettleMode = 'merge-pr' | 'land' | 'discard';

export interface SettleAsk {
  readonly actor?: MergeActor;
  /** The steerwright has the captain's yes to what a refusal asked about. */
  readonly confirm?: boolean;
  /** Open parts stay planned. */
  readonly proceedWithOpen?: boolean;
  /** The task goes on after its merge. */
  readonly after?: 'continue' | undefined;
  /** The one version that was agreed to; without it, whatever the work has come to. */
  readonly head?: string | undefined;
}

/** Ends a task's work by a decision of the captain's, the steerwright's or the app's. */
export interface Settles {
  /** Refused at once, with `contention`, while another settle holds the task. The steerwright asks, unless it says who. */
  settleTask(taskId: string, mode: SettleMode, ask?: SettleAsk): Promise<SettleOutcome>;
  /** Written with the captain's click: where the app ends right behind it, the next start carries the settle out. */
  keepAsked(taskId: string, mode: Exclude<SettleMode, 'discard'>, ask: SettleAsk): void;
  /** For whoever doesn't wait for the outcome: the steerwright hears of it. */
  reportCardSettle(taskId: string, mode: SettleMode, ask: SettleAsk): Promise<SettleOutcome>;
  /** The steerwright hears what comes of a settle that is under way. */
  wakeOnceSettled(
    taskId: string,
    label: string,
    settle: Promise<SettleOutcome>,
    by?: MergeActor,
  ): Promise<SettleOutcome>;
  /** The steerwright hears what came of a settle that it didn't ask for. */
  wakeOnSettle(taskId: string, label: string, outcome: SettleOutcome, by?: MergeActor): void;
  /**
   * Everything that a merge that happened leaves, in one write: the approval is spent, what was to follow is filed, and
   * the timeline tells of it. Settles once the task has closed with it, or goes on: since the approval says so, or since
   * another pull request of the task is open.
   */
  recordMerged(taskId: string, merged: MergeOutcome, by: MergeActor): Promise<void>;
}

export interface DropAsk {
  readonly actor: 'captain' | 'steerwright';
  /** The closing sentence. */
  readonly reason?: string;
  /** The captain's yes to what goes with it: open parts, and work that is nowhere else. */
  readonly confirm?: boolean;
  /** Another task does the work, which has not started here. */
  readonly carriedBy?: string;
}

export interface Drops {
  drop(reference: string, ask: DropAsk): Promise<SettleOutcome>;
}

export interface DoneAsk {
  /** The steerwright, unless it says who. */
  readonly actor?: 'captain' | 'steerwright';
  readonly why: DoneReason;
  /** Where the work went, in a sentence that is kept with the close. */
  readonly evidence?: string;
  /** The pull request that the work was merged with, such as "#65". */
  readonly deliveredIn?: string;
  readonly carriedBy?: string;
  /** The ids of messages to the crewmate that nobody needs to take in any more. */
  readonly dropWaiting?: readonly number[];
}

/** Closes work that is done, by the reason that the steerwright gives and that holds. */
export interface DoneCloses {
  close(reference: string, ask: DoneAsk): Promise<SettleOutcome>;
}

export interface SettleClaim {
  readonly release: () => void;
}

/** One settle of a task at a time, also across the wait for its crewmate's turn. */
export interface SettleExclusion {
  /** Nothing while another settle holds the task. */
  claim(taskId: string, mode: string): SettleClaim | undefined;
  /** What holds the task now. */
  holder(taskId: string): string | undefined;
  /** Runs the task's kept merge as soon as nothing holds the task. */
  retryWhenFree(taskId: string): void;
  /** Called as a merge request leaves. */
  mergeLeaves(taskId: string): void;
  /** For whoever would still stop it: a merge has left, and may happen whatever they do. */
  mergeWasSent(taskId: string): boolean;
}

/** Closes tasks, whatever ended them, by the same steps in the same order. */
export interface Closings {
  /**
   * Answers whether this closed the task, once nothing of its crewmate is left. `alongside` is written with the close, or
   * neither is. A task with open parts is refused unless its parts may stay: ask the graph before.
   */
  closeTask(taskId: string, close: TaskClose, alongside?: () => void): Promise<boolean>;
  /** Keeps the steerwright's sentence for the close that the settle makes. */
  withClosingSentence<Answer>(
    taskId: string,
    sentence: string | undefined,
    settle: () => Promise<Answer>,
  ): Promise<Answer>;
}

export interface ApprovalIssuer {
  readonly issuer: MergeAuthorization['issuer'];
  /** Taken from the captain's recorded words. */
  readonly fromWords?: true;
}

export interface ApprovalEnd {
  /** Activity tells of it too. */
  readonly feed?: boolean;
  /** The task's merges wait for the captain's next click. */
  readonly holds?: boolean;
  /** Its change went in all the same, so nobody is asked about it again. */
  readonly isMerged?: boolean;
}

/** The one writer of kept approvals. A change is written only to the approval that stands, and never to one that ended. */
export interface Approvals {
  /** The approval that a click on the card's merge gives; words where the card offers no version to approve. */
  fromCard(card: Card, actionId: string, by?: ApprovalIssuer): MergeAuthorization | string;
  /** Takes a yes: in front, or in line behind the one that stands there. */
  take(taskId: string, approval: MergeAuthorization): void;
  endAuthorization(
    taskId: string,
    status: Exclude<ApprovalState, 'standing' | 'consumed' | 'revoked'>,
    reason: string,
    options?: ApprovalEnd,
  ): boolean;
  /** The captain took it back. */
  revokeMergeAuthorization(taskId: string, reason: string): boolean;
  /** Puts the approval that covers this version in front of the task's others. */
  bringForward(taskId: string, head: string): void;
  consumeStanding(
    taskId: string,
    receipt: { readonly head: string; readonly sha?: string | undefined },
  ): void;
  patchStanding(taskId: string, fields: Partial<MergeAuthorization>): boolean;
  /** Keeps that a merge left without an approval, for the next one to be read back first. */
  keepSent(taskId: string, head: string): void;
  /** It is known by now what came of that merge. */
  forgetSent(taskId: string): void;
  /** Newer words of the captain's to the crewmate hold every approval of the task; answers their mark's number. */
  holdForGuidance(taskId: string): number | undefined;
  /** The captain's words through this mark of the approval in front changed nothing of the approved work. */
  declareGuidance(taskId: string, mark: number): void;
  /** The one in front has ended: the next goes in front, or all end with it where that one holds. */
  promoteQueued(taskId: string): void;
  queueMarksSettled(taskId: string): Promise<void>;
  /** Why no merge card goes up at a version that an approval covers; nothing when none does. */
  coveredRefusal(taskId: string, head: string): string | undefined;
}

/** Runs kept approvals once nothing holds their merge. */
export interface KeptMerges {
  /** Answers once the run has ended: merged, waiting or refused; nothing where no approval stands. */
  runMergeAuthorization(taskId: string): Promise<SettleOutcome | undefined>;
  /** The same for whoever holds the task's settle already. */
  runClaimed(taskId: string): Promise<SettleOutcome | undefined>;
  /** Whether the record changed so that the task's kept merge may run, or has lost what it rested on. */
  isDue(taskId: string): boolean;
  runDue(now: number): void;
}

/** The approval that a merge runs under. */
export interface MergeGuard {
  /** The only version that may be merged. */
  readonly head: string;
  /** Absent where the captain approved a pushed branch. */
  readonly prNumber?: number | undefined;
  /** The app runs a kept approval; false where the captain's click is the moment of the merge. */
  readonly unattended: boolean;
  readonly beforeDispatch: LastLook;
  /** Called once both last looks have passed, as the request leaves: it keeps that a merge is out. */
  readonly leaves: (head: string) => void;
  /** Failed checks that the captain saw and passed for this version. */
  readonly passedChecks?: readonly string[] | undefined;
}

/** Called as the request leaves, with the version: words stop it, and nothing is sent. It must not wait for anything. */
export type LastLook = (head: string) => string | undefined;

export interface MergeReceipt {
  readonly head: string;
  readonly sha?: string | undefined;
  /** It was found merged, and nothing was sent. */
  readonly already?: true;
  readonly at?: number | undefined;
}

export interface MergeOutcome {
  readonly ok: boolean;
  /** The whole sentence for the model that asked. */
  readonly text: string;
  /** The short line for Activity, and its facts. */
  readonly line?: string | undefined;
  readonly lineSaid?: Said | undefined;
  readonly plain?: string | undefined;
  /** The host's own words, unchanged. */
  readonly problem?: string | undefined;
  readonly stop?: MergeStop | undefined;
  readonly notGreen?: true;
  /** The host's own task of a merge that it took and hasn't confirmed. */
  readonly mergeTask?: string | undefined;
  /** The host refused its sign-in. */
  readonly signIn?: { readonly host: string; readonly name: string; readonly repoId: string } | undefined;
  readonly receipt?: MergeReceipt | undefined;
}

/** Another pull request of the task's project, at the version that was reviewed. */
export interface ReviewedMerge {
  readonly change: ForgeChange;
  /** It goes in past the branch's rules; `sent` is called as the request leaves. */
  readonly pastRules?: { readonly way: MergeWay; readonly sent: () => void } | undefined;
}

/** Puts changes in through their code hosts, and never trusts what was read before. */
export interface ChangeMerges {
  merge(taskId: string, guard?: MergeGuard, boundary?: LastLook): Promise<MergeOutcome>;
  /** Sends one request at most. */
  mergeReviewed(taskId: string, reviewed: ReviewedMerge, guard?: MergeGuard): Promise<MergeOutcome>;
  /** Takes an approval's change out of the line that it waits in. */
  removeQueuedApproval(taskId: string, removal: QueueApprovalRemoval): Promise<void>;
  /** Closes the task whose pull request was merged outside the app; answers whether it did. */
  reconcileMerged(taskId: string): Promise<boolean>;
}

/** The project's batches, in which approved changes go in together. */
export interface ProjectBatches {
  standing(repoId: string, taskId: string, head: string): BatchPlace | undefined;
  open(repoId: string): OpenBatch | undefined;
  enqueue(repoId: string, change: BatchChange): Promise<void>;
  withdraw(repoId: string, taskId: string): Promise<void>;
  /** Gives a change other words at the same version. */
  revise(repoId: string, change: BatchChange): Promise<void>;
  /** Words come back where the batch is no longer held at that version. */
  answer(repoId: string, answer: BatchAnswer, awaited?: AwaitedFix): Promise<string | undefined>;
  declareFix(repoId: string, taskId: string, head?: string, heldAt?: string): Promise<string | undefined>;
  declarePassed(repoId: string, heldAt: string): Promise<string | undefined>;
}

/** What may come with changes that are sent back: the task whose fix the batch waits for, and that fix. */
export interface AwaitedFix {
  readonly awaits?: string;
  readonly fix?: { readonly taskId: string; readonly head?: string };
}

/** A task's change, with where it lies. */
export interface LocatedChange {
  readonly task: TaskRecord;
  readonly repo: RepoView;
  readonly forge: Forge;
  readonly delivery: Exclude<Delivery, 'local-only'>;
  readonly branch: string;
}

export interface Changes {
  /** Words in place of a change that isn't delivered through a code host. */
  locate(taskId: string): LocatedChange | string;
  /** The full id of the version that the task's working copy has checked out. */
  committedHead(taskId: string): Promise<string>;
  committedBranch(taskId: string): Promise<string>;
}

/** Merges of changes that aren't the task's own, repairs of approved ones, and the reviews of Careful work. */
export interface Reviewing {
  /** Why a card can't name this review. */
  reviewGate(taskId: string, reviewId: string): string | undefined;
  mergeReview(taskId: string, reviewId: string, guard?: MergeGuard): Promise<MergeOutcome>;
  storeReviewReceipt(taskId: string, reviewId: string, receipt: MergeReceipt): void;
  /** Prepares one; the answer is the reading of its checks, with what the crew may do there. */
  prepareReview(
    taskId: string,
    ask: {
      readonly pull: number;
      readonly skipRules?: { readonly headSha: string; readonly method: string } | undefined;
    },
  ): Promise<string>;
  /** The crewmate's word on a repair of an approved change, and on the captain's newer words. */
  declareRepair(taskId: string, declared: Readonly<Record<string, unknown>>): Promise<string>;
  declareGuidance(taskId: string, declared: Readonly<Record<string, unknown>>): string;
  /** Nobody waits any more for the verdict of this task on a repair. */
  retireAssessment(assessorId: string): void;
  /** Takes the verdict on a repair of unknown impact, or ends the approval where none came in time. */
  settleRepair(taskId: string): void;
}

/** A crewmate's own reading of its checks. */
export interface CheckRun {
  /** It is on the record: the checks of the version named here, or that the change is merged. */
  readonly recorded: boolean;
  readonly checked?: Pick<ForgeChange, 'branch' | 'headSha' | 'url'>;
  /** The whole answer, also of why there is nothing to read. */
  readonly text: string;
}

/** Reads and keeps the checks of changes. */
export interface Checks {
  /** Reads the checks of a change as its host has them now, and keeps them: a merge trusts nothing older. */
  readAt(
    taskId: string,
    change: Pick<ForgeChange, 'branch' | 'headSha' | 'number' | 'url'>,
    forge: Forge,
  ): Promise<CheckReading & { readonly overall: ChecksOverall }>;
  checkOverall(taskId: string): Promise<ChecksOverall | 'merged' | undefined>;
  /** Reads for the task's crewmate, which is woken once what still runs has finished. */
  run(taskId: string): Promise<CheckRun>;
  /** The last reading, with its time. */
  reading(
    taskId: string,
  ): { readonly overall: ChecksOverall | 'merged'; readonly at: number | undefined } | undefined;
  declaredAbsent(taskId: string, head: string): boolean;
  /** The answer of `check_change`. */
  checkForCrew(taskId: string, declared?: Readonly<Record<string, unknown>>): Promise<string>;
  /** Watches a run that a crewmate's own write started; the sentence goes into that write's answer. */
  watchRun(taskId: string, runId: number): string;
  /** The host took a rerun that a crewmate sent to this path: what it had reserved is dated. Answers the run, if known. */
  rerunAccepted(taskId: string, path: string): number | undefined;
}

/** What a saved story is published with: the task's change, where there is one by now. */
export interface Stories {
  ledger(taskId: string, branch?: string): ChangePresentationRecord | undefined;
  /** Throws why the story isn't published at the change's version. It reads no working copy. */
  assertPublished(taskId: string, change: ForgeChange, forge: Forge): void;
  /** What the commit of a squashed merge says under its title; nothing where the change has no saved story. */
  commitMessage(taskId: string): string | undefined;
  /**
   * The revision that tells of the change's own version. After a push the published story is published anew there; one
   * whose words changed is not. Throws while the committed version isn't pushed.
   */
  revisionAt(taskId: string, change: ForgeChange, revision: number, forge: Forge): Promise<number>;
  /** The newest story of a change that no code host carries, once it may go in. */
  readyPresentation(taskId: string): ChangePresentation | undefined;
}

/** What the merge card shows of a published story. */
export interface CompletionPresentation {
  readonly title: string;
  readonly body: string;
}

/** How far a change came on its way to its merge card. */
export interface MergeCardWalk {
  /** What this call did, in sentences. */
  readonly did: readonly string[];
  readonly stop?: {
    readonly step: 'story' | 'push' | 'proof' | 'pull';
    readonly missing: string;
    readonly by: 'crewmate' | 'reviewer' | 'app';
  };
  readonly ready?: { readonly revision: number; readonly title: string; readonly head: string };
}

export interface Publishing {
  /** The answers of `open_change` and `prepare_change`. */
  open(
    taskId: string,
    change: Readonly<Record<string, unknown>>,
    alongside?: (answer: string) => void,
  ): Promise<string>;
  preparePresentation(
    taskId: string,
    story: Readonly<Record<string, unknown>>,
    alongside?: (answer: string) => void,
  ): Promise<string>;
  walk(taskId: string, story?: Readonly<Record<string, unknown>>): Promise<MergeCardWalk>;
  /** Has the published story stand at the pushed version too, and answers what there is to say of it. */
  renewStory(taskId: string): Promise<readonly string[]>;
  completionPresentation(taskId: string, revision: number): Promise<CompletionPresentation>;
}

/** The merge cards that are up. */
export interface MergeCards {
  /** The app merges it by itself: the card keeps only the line that says so. */
  merging(cardId: string): void;
  /** That merge was refused: the card offers it to the captain. */
  offerAgain(cardId: string): void;
}

/** The members, each by what it does for the others. */
export interface SettlingMembers {
  readonly settles: Settles;
  readonly drops: Drops;
  readonly doneCloses: DoneCloses;
  readonly exclusion: SettleExclusion;
  readonly closings: Closings;
  readonly lease: TurnLease;
  readonly approvals: Approvals;
  readonly kept: KeptMerges;
  readonly changes: Changes;
  readonly merges: ChangeMerges;
  readonly reviewing: Reviewing;
  readonly checks: Checks;
  readonly stories: Stories;
  readonly publishing: Publishing;
  readonly mergeCards: MergeCards;
}
