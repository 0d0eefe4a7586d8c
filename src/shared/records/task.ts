import { z } from 'zod';
import { cutText } from '../common/cutText.ts';
import type { TaskDelivery } from './taskDelivery.ts';
import type { SpawnIntent } from './taskIntent.ts';
import type { WorkShape } from './workShape.ts';

/** "decision" is the captain's on a card, "question" was answered in words, "operation" records what the app did. */
export const TASK_KINDS = ['work', 'decision', 'question', 'operation'] as const;
export type TaskKind = (typeof TASK_KINDS)[number];

export const TASK_STATUSES = ['open', 'active', 'done', 'dropped'] as const;
export type TaskStatus = (typeof TASK_STATUSES)[number];

/** What an active task's crewmate does. */
export const TASK_ACTIVITIES = ['starting', 'running', 'idle', 'interrupted'] as const;
export type TaskActivity = (typeof TASK_ACTIVITIES)[number];

export const CLOSE_REASONS = [
  'merged',
  'landed',
  'finished',
  /** Its work went somewhere else than into the project. */
  'released',
  'answered',
  'settled',
  'cancelled',
  'discarded',
  'superseded',
  'failed',
] as const;
export type CloseReason = (typeof CLOSE_REASONS)[number];

/** "on-request" is the backlog: the task waits for a word. */
export const START_POLICIES = ['when-ready', 'on-request'] as const;
export type StartPolicy = (typeof START_POLICIES)[number];

export const WORKSPACE_STATES = ['none', 'present', 'removed'] as const;
export type WorkspaceState = (typeof WORKSPACE_STATES)[number];

export const TASK_ACTORS = ['captain', 'steerwright', 'crewmate', 'host'] as const;
export type TaskActor = (typeof TASK_ACTORS)[number];

/** What holds a task. Its kinds are open: "captain", "at-time", "quota-reset" and whatever its owner adds. */
export const taskGateSchema = z.looseObject({
  kind: z.string(),
  /** What it is about, such as the card that asks. */
  ref: z.string().optional(),
  until: z.number().optional(),
  reason: z.string().optional(),
});
export type TaskGate = z.infer<typeof taskGateSchema>;

export function sameGate(one: TaskGate | null, other: TaskGate | null): boolean {
  return (
    one?.kind === other?.kind &&
    one?.ref === other?.ref &&
    one?.until === other?.until &&
    one?.reason === other?.reason
  );
}

/** What a crewmate means to do, as it last said. */
export const taskPlanSchema = z.object({
  at: z.number(),
  items: z.array(z.looseObject({ label: z.string(), short: z.string().optional(), state: z.string() })),
});
export type TaskPlan = z.infer<typeof taskPlanSchema>;

/** Who asked for a merge; "app" is the app's own where a task runs by itself. */
export const MERGE_ACTORS = ['captain', 'app', 'steerwright'] as const;
export type MergeActor = (typeof MERGE_ACTORS)[number];

/** A settle that was asked for and has not run. */
export const pendingSettleSchema = z.looseObject({
  mode: z.string(),
  /** The app was "host" here once. */
  actor: z.preprocess((saved) => (saved === 'host' ? 'app' : saved), z.enum(MERGE_ACTORS)),
  requestedAt: z.number(),
  /** The captain lets it go ahead although parts are open. */
  proceedWithOpen: z.boolean().optional(),
  /** The task goes on after this merge. */
  continues: z.literal(true).optional(),
  /** The version that the card showed on which it was asked for. */
  head: z.string().optional(),
  /** The story that was ready when it was asked for, where no change of a code host carries one. */
  story: z.looseObject({}).optional(),
});
export type PendingSettle = z.infer<typeof pendingSettleSchema>;

/** What was said when the task closed, and the facts that were read then. */
export const taskClosingSchema = z.looseObject({
  note: z.string().optional(),
  error: z.string().optional(),
  facts: z.array(z.looseObject({ text: z.string(), basis: z.string().optional() })).optional(),
});
export type TaskClosing = z.infer<typeof taskClosingSchema>;

/** The earlier work whose unmerged version a task was started on. */
export const builtOnSchema = z.looseObject({
  key: z.string(),
  taskId: z.string().optional(),
  branch: z.string(),
  head: z.string(),
});
export type BuiltOn = z.infer<typeof builtOnSchema>;

/** Why the last start could not begin. */
export const startNoticeSchema = z.object({ reason: z.string() });
export type StartNotice = z.infer<typeof startNoticeSchema>;

/** "preparing": a start was asked for. "checking": it was handed on, and nobody has confirmed it yet. */
export const startAttemptSchema = z.object({ phase: z.enum(['preparing', 'checking']), since: z.number() });
/** A start under way, kept beside the record: the task reads as starting although it may still be open. */
export type StartAttempt = z.infer<typeof startAttemptSchema>;

/** Everything that is recorded of one task. What is not known is null, or empty where it is a text of the work. */
export interface TaskRecord {
  readonly id: string;
  readonly kind: TaskKind;
  /** The project's key, a hyphen and `seq`. It changes only when the task moves to another project. */
  readonly key: string;
  readonly seq: number;
  readonly projectId: string;
  readonly repoId: string | null;
  readonly parentId: string | null;
  readonly title: string;
  readonly goal: string | null;
  /** The whole brief that a crewmate is served. */
  readonly prompt: string;
  readonly intent: SpawnIntent | null;
  readonly priority: number;
  /** The level that routing chose. */
  readonly difficulty: string | null;
  readonly status: TaskStatus;
  readonly activity: TaskActivity | null;
  readonly closedReason: CloseReason | null;
  readonly closing: TaskClosing | null;
  /** What the work came to, whole and in one line. */
  readonly outcome: string | null;
  readonly outcomeSummary: string | null;
  /** What holds the task now, worked out of the cards about it, of what its crewmate waits for, and of `hold`. */
  readonly gate: TaskGate | null;
  /** A hold until a time, an allowance or a sign-in. It stands also while a card that asks the captain goes before it. */
  readonly hold: TaskGate | null;
  readonly startPolicy: StartPolicy;
  /** What an unstarted task waits on now, and since when. */
  readonly waitingOn: string | null;
  readonly waitingSince: number | null;
  /** When the captain stopped a task that had not started. */
  readonly stoppedAt: number | null;
  /** When a started task went back to the backlog with its work kept. */
  readonly backlogSince: number | null;
  readonly workspaceState: WorkspaceState;
  readonly repoDir: string;
  readonly worktreeDir: string;
  readonly branch: string;
  readonly assignee: string | null;
  /** The provider, a slash and the model's id. */
  readonly model: string | null;
  readonly accountId: string | null;
  /** The computer that holds the work; null for this one. */
  readonly deviceId: string | null;
  readonly placement: Readonly<Record<string, unknown>> | null;
  readonly builtOn: BuiltOn | null;
  /** What resumes the current conversation. */
  readonly sessionFile: string | null;
  readonly idleSince: number | null;
  readonly recoveryRung: number;
  readonly recoveryCount: number;
  readonly recoveryAt: number | null;
  readonly startNotice: StartNotice | null;
  readonly plan: TaskPlan | null;
  readonly shape: WorkShape | null;
  readonly delivery: TaskDelivery | null;
  readonly pendingSettle: PendingSettle | null;
  readonly pinnedAt: number | null;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly startedAt: number | null;
  readonly closedAt: number | null;
}

export function isClosedTask(task: Pick<TaskRecord, 'status'>): boolean {
  return task.status === 'done' || task.status === 'dropped';
}

/** How a task is named in words and in other records. */
export function taskHandle(task: Pick<TaskRecord, 'id' | 'key'>): string {
  return task.key || task.id;
}

export function titleAndKey(task: Pick<TaskRecord, 'id' | 'key' | 'title'>): string {
  return `"${task.title}" (${taskHandle(task)})`;
}

const TITLE_LIMIT = 80;

/** A task's title out of longer words: their first line, cut at a word where that leaves enough of it. */
export function shortTaskTitle(words: string): string {
  const line = words.trim().split(/\s*\n/, 1)[0]?.replace(/\s+/g, ' ') ?? '';
  if (line.length <= TITLE_LIMIT) return line;
  const cut = cutText(line, TITLE_LIMIT - 1);
  const lastWord = cut.lastIndexOf(' ');
  return `${lastWord > TITLE_LIMIT / 2 ? cut.slice(0, lastWord) : cut}…`;
}
