import type {
  ForgeCheckState,
  ForgeKind,
  ForgeProject,
  MergeWay,
  MergeWays,
} from '../../shared/forge/forgeKinds.ts';
import type { ContributionProject } from '../../shared/records/repo.ts';
import type { StoryDestination } from '../../shared/words/storyDestination.ts';
import type { ForgeApi } from './api/forgeApi.ts';
import type { ArchiveRanges } from './files/archiveRanges.ts';

/** Where a project lives on a code host. Without owner and name it is only the host's account. */
export interface ForgeLocation {
  readonly kind: ForgeKind;
  /** Absent for the kind's public host. */
  readonly host?: string;
  readonly owner?: string;
  readonly name?: string;
  /** The project's folder on this computer; empty for an account. */
  readonly dir: string;
  /** The person's own fork, to which branches are pushed and from which changes are opened. */
  readonly source?: Pick<ContributionProject, 'id' | 'fullName'>;
}

/** A change request as its host holds it; without a number only a pushed branch. */
export interface ForgeChange {
  readonly number?: number;
  readonly url: string | null;
  readonly branch: string;
  /** A full commit id. */
  readonly headSha: string;
  readonly base: string;
  readonly title: string;
  readonly body: string;
  readonly draft: boolean;
  /** The project that its head lives in, where that is not this one. */
  readonly headRepo?: string;
  /** What a squash merge writes under the title. */
  readonly squashMessage?: string;
}

/** Whether the host would merge a change now. */
export type ForgeReadiness = 'clean' | 'blocked' | 'behind' | 'conflict' | 'computing';

/** A change read by its number. */
export interface ForgePull {
  readonly number: number;
  /** A merged change is closed and merged. */
  readonly state: 'open' | 'closed';
  readonly merged: boolean;
  readonly mergedSha?: string;
  readonly headSha: string;
  readonly base: string;
  readonly readiness: ForgeReadiness;
  readonly headRepo?: string;
  readonly headRepoId?: ContributionProject['id'];
  /** There only when the contributor lets the project's maintainers push to the branch. */
  readonly maintainerCanModify?: true;
  readonly branch: string;
  readonly title: string;
  /** Absent where the host's time doesn't move with every change. */
  readonly updatedAt?: string;
}

/** One check on a version. */
export interface ForgeCheck {
  readonly name: string;
  readonly state: ForgeCheckState;
  /** It waits for a person to start it. */
  readonly manual?: boolean;
  /** Its failure holds nothing. */
  readonly failureAllowed?: boolean;
  /** How one that may fail ended, in the host's words. */
  readonly status?: string;
  readonly statusId?: number | string;
  readonly detail?: string;
  readonly link?: string;
  /** By the host's own clock. */
  readonly startedAt?: number;
  /** Only of one that has ended. */
  readonly endedAt?: number;
}

export interface ForgeChecks {
  /** In the host's order. */
  readonly items: readonly ForgeCheck[];
  /** False when the listing was cut short: a check that isn't in it may be there. */
  readonly complete: boolean;
  readonly problem?: string;
}

export interface ForgeComment {
  readonly id: number;
  readonly body: string;
}

/** What an author may do in the project; "unknown" where the host doesn't show it to this sign-in. */
export type AuthorStanding = 'admin' | 'write' | 'read' | 'none' | 'unknown';

/** A comment on a change, with who wrote it. */
export interface PullComment extends ForgeComment {
  readonly kind: 'comment' | 'review-comment' | 'review';
  readonly login: string;
  readonly standing: AuthorStanding;
  readonly path?: string;
  readonly state?: string;
  /** The review that a comment on a line came with. */
  readonly reviewId?: number;
}

export interface NewChange {
  readonly branch: string;
  readonly title: string;
  readonly body: string;
  /** The default branch where there is none. */
  readonly base?: string;
  readonly draft?: boolean;
}

/** The host merged the change, or took it into a merge queue of its own. */
export type PutInResult =
  { readonly sha: string; readonly mergedHead?: string; readonly queued?: never } | { readonly queued: true };

/** Runs when nothing is left but to send the request; what it throws reaches the caller, and nothing is sent. */
export type LastCheck = () => void | Promise<void>;

export interface ForgeContributions {
  /** The project as the host tells it to this sign-in. */
  inspect(): Promise<{
    readonly project: ContributionProject;
    readonly canPush: boolean;
    readonly owned: boolean;
    readonly parent?: ContributionProject;
  }>;
  /** The person's fork of this project. */
  findFork(): Promise<ContributionProject | null>;
  createFork(): Promise<ContributionProject>;
}

export interface StoryAttachment {
  readonly name: string;
  readonly mimeType: string;
  readonly bytes: Uint8Array;
  /** Of the bytes, in hexadecimal. */
  readonly sha256: string;
}

export interface ForgeAttachments {
  /** Where uploads go, as the host tells it now. */
  destination(): Promise<StoryDestination>;
  upload(destination: StoryDestination, attachment: StoryAttachment): Promise<{ readonly url: string }>;
}

/** A job of a workflow run; its state is "in_progress", or how it ended. */
export interface WorkflowJob {
  readonly id: number;
  readonly name: string;
  readonly state: string;
}

export interface WorkflowLog {
  readonly job: WorkflowJob;
  readonly log: string;
  /** Some of its lines are longer than they stand there. */
  readonly longLinesClipped?: boolean;
}

export interface WorkflowRun {
  readonly id: number;
  readonly name: string;
  readonly state: string;
  readonly headSha: string;
  readonly link: string | null;
  readonly jobs: readonly WorkflowJob[];
}

/** What a host's workflows left for those who look into a failure. */
export interface ForgeWorkflows {
  run(runId: number): Promise<WorkflowRun>;
  /** A job of the run, with the last lines of its log. */
  jobLog(runId: number, jobId: number, lines: number): Promise<WorkflowLog>;
  /** An artifact of the run, to be read in parts, or whole where it is small enough for that. */
  artifact(runId: number, artifactId: number, taken: 'parts' | 'whole'): Promise<ForgeArtifact>;
}

export interface ForgeArtifact {
  readonly name: string;
  readonly archive: ArchiveRanges;
}

/**
 * A code host as everybody in the app speaks with it, for one project or, without one, for an account. It never takes
 * an answer about another change for one about the change it asked for, and sends no write twice. Failures are those
 * of `failures.ts`.
 */
export interface Forge {
  readonly kind: ForgeKind;
  /** What a person calls the host. */
  readonly place: string;
  readonly host: string;
  readonly location: ForgeLocation;
  /** The merge request names no version, so one whose answer is lost stays unconfirmed. */
  readonly mergeNamesNoVersion?: true;
  /** The change as the host labels it, such as "#23". */
  label(change: { readonly number?: number | undefined; readonly branch?: string }): string;
  /** The open change of this project's branch; one of a fork's branch with the same name is another. */
  changeFor(branch: string): Promise<ForgeChange | null>;
  openChange(change: NewChange): Promise<ForgeChange>;
  /** Writes only over the version, words and title that were last read. */
  updateChangeBody(change: ForgeChange, body: string, title?: string): Promise<void>;
  /** Ends a draft; `sending` is called as the request leaves. */
  markReady(change: ForgeChange, sending: () => void): Promise<void>;
  close(change: ForgeChange, note?: string): Promise<void>;
  pull(number: number): Promise<ForgePull>;
  /** The checks of the change's version, or of an earlier one. */
  checks(change: Pick<ForgeChange, 'number' | 'branch' | 'headSha'>, head?: string): Promise<ForgeChecks>;
  /** Merges exactly the approved version, in a way that was read from the project. */
  putIn(
    change: ForgeChange,
    head: string,
    way: MergeWay | undefined,
    lastCheck?: LastCheck,
  ): Promise<PutInResult>;
  /** Merges past the branch's rules, where the host can. */
  putInSkippingRules?(
    change: ForgeChange,
    head: string,
    merge: { readonly way: MergeWay; readonly lastCheck?: LastCheck },
  ): Promise<PutInResult>;
  mergeWays(): Promise<MergeWays>;
  /** Whether the host's own merge queue holds the change, where it has one. */
  inHostQueue?(number: number): Promise<boolean>;
  /** Whether the host refused a merge that it had taken, where merges run as tasks of the host's. */
  mergeTaskRefused?(number: number, mergeTask: string): Promise<boolean>;
  branchHead(branch: string): Promise<string>;
  /** The page of a pushed branch that has no change. */
  branchPage(branch: string): Promise<string | null>;
  defaultBranch(): Promise<string>;
  /** Both paths of a moved file. */
  commitFiles(commit: string): Promise<readonly string[]>;
  /** What a merge queue of the team's own left in the project. */
  teamQueueLeftovers(): Promise<{ readonly files: readonly string[] }>;
  /** The default branch's head and its checks. */
  branchChecks?(): Promise<{ readonly sha: string; readonly checks: ForgeChecks }>;
  storyDestination(): Promise<StoryDestination>;
  /** Everything that was said on a change, where the host tells who may do what in the project. */
  comments?(number: number): Promise<readonly PullComment[]>;
  /** Writes a comment, or writes the named one anew. */
  writeComment(number: number, body: string, commentId?: number): Promise<void>;
  listProjects(): Promise<{ readonly projects: readonly ForgeProject[]; readonly complete: boolean }>;
  findProject(fullName: string): Promise<ForgeProject | null>;
  readonly contributions?: ForgeContributions;
  readonly attachments?: ForgeAttachments;
  readonly workflows?: ForgeWorkflows;
  /** Runs that can be followed where nothing of what they left can be read. */
  readonly runs?: Pick<ForgeWorkflows, 'run'>;
  readonly api?: ForgeApi;
}
