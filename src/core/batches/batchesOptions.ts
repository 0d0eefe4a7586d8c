import type {
  BatchAnswer,
  BatchChange,
  BatchHold,
  BatchMember,
  BatchReceipt,
  BatchRecord,
  BatchSendBack,
  BatchTrial,
  LeftOut,
  OpenBatch,
  TaskVersion,
} from '../../shared/records/batch.ts';
import type { Forge } from '../forge/forge.ts';
import type { NamingRule } from '../git/naming.ts';
import type { HeldVersion } from './combining/combine.ts';
import type { Combined } from './record/course.ts';

/** A project as its batches need it. */
export interface BatchProject {
  readonly id: string;
  readonly name: string;
  /** The app's clone of it. */
  readonly path: string;
  /** How long the oldest approved change waits for others. */
  readonly batchGap?: number | undefined;
}

/** The git work of batches, in a project's clone. */
export interface BatchGit {
  combine(
    project: BatchProject,
    request: {
      readonly defaultBranch: string;
      readonly changes: readonly BatchChange[];
      readonly at: number;
      readonly held: readonly HeldVersion[];
      readonly hasMerged: (taskId: string, head?: string) => boolean;
    },
  ): Promise<Combined>;
  /** The held version with a fix on top that is built on it. */
  withFix(project: BatchProject, held: string, fix: BatchChange, at: number): Promise<string>;
  push(project: BatchProject, branch: string, version: string, expected: string | undefined): Promise<void>;
  deleteBranch(project: BatchProject, branch: string, at: string): Promise<void>;
  generated(
    project: BatchProject,
    branch: string,
    batch: string,
    pushed: string,
    at: number,
  ): Promise<string | undefined>;
  builtOnVersion(
    project: BatchProject,
    change: Pick<BatchChange, 'branch' | 'head'>,
    versions: readonly string[],
  ): Promise<string | undefined | null>;
  clashes(
    project: BatchProject,
    /** With the version that it is built on, where the batch carries that. */
    change: Pick<BatchChange, 'branch' | 'head'> & { readonly below?: string },
    batch: string,
  ): Promise<boolean | undefined>;
  /** Keeps these versions, and no others, from being cleaned away. */
  keep(project: BatchProject, versions: readonly string[]): Promise<void>;
}

export interface BatchRecords {
  /** Throws where something is saved that can't be read. */
  read(projectId: string): BatchRecord;
  save(projectId: string, record: BatchRecord): BatchRecord;
  /** The projects with a line or an open batch. */
  busy(): readonly string[];
}

export interface FailedTrial extends Omit<BatchTrial, 'failed'> {
  readonly failed: readonly string[];
}

/** What becomes of a change in its task: all of it belongs to whoever owns the tasks. */
export interface BatchTasks {
  /** Whether a standing approval covers that very version. */
  approval(taskId: string, head: string): boolean;
  /** The change as it was approved, for a task that has an approval. */
  approvedChange(taskId: string): BatchChange | undefined;
  /** A task's change at the version whose story is confirmed on its branch, approved or not. */
  confirmedChange(taskId: string): BatchChange | undefined;
  isClosed(taskId: string): boolean;
  /** Whether the task closed with a merge, with a batch or without. */
  hasMerged(taskId: string): boolean;
  /** For a change on top of another whose task closed without a merge: the versions that it may be built on. */
  unmergedBase(change: BatchChange): readonly string[] | undefined;
  /** Runs the tasks' kept merges again, so that each reads where its change stands now. */
  settle(taskIds: readonly string[]): Promise<void>;
  /** The same with the next look at kept merges, once what is being changed is written. */
  settleLater(taskId: string): void;
  /** Closes the tasks of what merged, also where an approval ended meanwhile. Answers those that know now. */
  merged(receipts: readonly BatchReceipt[]): Promise<readonly TaskVersion[]>;
  taskNote(taskId: string, words: string): void;
  /** Wakes the crewmate of a change that no batch takes as it is. */
  leftOut(left: LeftOut): void;
  sentBack(
    change: BatchMember,
    sendBack: BatchSendBack,
    earlier: readonly BatchSendBack[],
    label: string,
  ): void;
  /** The approval belongs to where the project lay before. */
  addressMoved(change: TaskVersion, reason: string): void;
  /** Tells a crewmate to build its change anew on the open batch's version. `label` is the batch's pull request. */
  rebuild(change: TaskVersion, batch: OpenBatch, reason: string, label: string): void;
  trialFailed(open: OpenBatch, trial: FailedTrial, label: string): void;
  held(project: BatchProject, open: OpenBatch & { readonly hold: BatchHold }, label: string): void;
  /** Whether the task declared that no checks run at that version. */
  declaredAbsent(taskId: string, head: string): boolean;
  /** A check runs on the project's batch, so it is no project without checks. */
  checksRun(projectId: string): void;
  /** What a member tells of itself in the batch's description. */
  storyOf(change: BatchChange): string;
}

export interface BatchesOptions {
  readonly records: BatchRecords;
  readonly git: BatchGit;
  readonly tasks: BatchTasks;
  readonly project: (projectId: string) => BatchProject | undefined;
  readonly forgeFor: (projectId: string) => Forge | undefined;
  readonly namingRule: () => NamingRule | null;
  /** A line in Activity. */
  readonly tell: (text: string) => void;
  readonly now: () => number;
  /** The end of a new batch branch's name, in hexadecimal. */
  readonly suffix: () => string;
}

export type { BatchAnswer };
