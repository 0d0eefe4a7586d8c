import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import type { PutOffs } from '../cards/putOffs.ts';
import { above } from '../crew/standing/nextMoveBegun.ts';
import { deliverableOf } from '../crew/starting/workShape.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { StandingKind, StandingWorkFacts } from '../wakes/standingWork.ts';
import { keyedTask } from '../wakes/tasks.ts';

export interface StandingWorkHost {
  readonly tasks: Pick<TaskService, 'get' | 'graph' | 'listActive' | 'readProjection' | 'turns'>;
  readonly inbox: Pick<InboxStore, 'woken'>;
  readonly putOffs: Pick<PutOffs, 'list'>;
}

/** A task that sits still, with nothing due to move it. */
export interface StandingRow {
  readonly taskId: string;
  readonly title: string;
  readonly kind: StandingKind;
  /** When its wait began. */
  readonly since: number;
  /** The steerwright hasn't been told of it as it stands now. */
  readonly new: boolean;
  /** The name under which that is told. */
  readonly once: string;
  /** All that a parked task was parked behind has closed. */
  readonly prerequisitesClosed: boolean;
}

export interface StandingList {
  /** What is new first, then the oldest waits. */
  readonly rows: readonly StandingRow[];
  /** How many others there are. */
  readonly more: number;
}

const MINUTE_MS = 60_000;
/** A crewmate that says that its work stands still may yet be moved by a nudge. */
export const IDLE_ROW_MS = 10 * MINUTE_MS;
/** A shorter hold ends by itself before anybody forgets it. */
const LONG_HOLD_MS = 24 * 60 * MINUTE_MS;
const MOST_ROWS = 12;

type Wait = Pick<StandingRow, 'kind' | 'since'> & { readonly prerequisitesClosed?: boolean };

/** The waiting work that no wake will report, worked out afresh from the records. */
export function standingWork({ tasks, inbox, putOffs }: StandingWorkHost, now: number): StandingList {
  const putOff = new Set(putOffs.list().map(({ taskId }) => taskId));
  const rows = tasks.readProjection(() => {
    const { graph } = tasks;
    const standing = [...graph.listSetAside(), ...graph.listQueued().filter(isHeld), ...tasks.listActive()];
    return standing.flatMap((task) => {
      const wait = task.kind !== 'work' || putOff.has(task.id) ? undefined : waitOf(task, tasks, now);
      return wait ? rowOf(task, wait, inbox) : [];
    });
  });
  const sorted = rows.toSorted(
    (one, other) => Number(other.new) - Number(one.new) || one.since - other.since,
  );
  return { rows: sorted.slice(0, MOST_ROWS), more: Math.max(0, sorted.length - MOST_ROWS) };
}

/** The list as a wake tells it. */
export function toldStandingWork(
  { rows, more }: StandingList,
  tasks: Pick<TaskService, 'get'>,
  now: number,
): StandingWorkFacts {
  return {
    rows: rows.flatMap(({ taskId, kind, since, prerequisitesClosed }) => {
      const task = tasks.get(taskId);
      return task ? { task: keyedTask(task), kind, waitedMs: now - since, prerequisitesClosed } : [];
    }),
    more,
  };
}

function rowOf({ id, title }: TaskRecord, wait: Wait, inbox: StandingWorkHost['inbox']): StandingRow {
  const { kind, since, prerequisitesClosed = false } = wait;
  const once = `standing:${since}:0:${prerequisitesClosed ? 'prerequisites-closed' : kind}`;
  return { taskId: id, title, kind, since, new: !inbox.woken(id, once), once, prerequisitesClosed };
}

function waitOf(task: TaskRecord, tasks: StandingWorkHost['tasks'], now: number): Wait | undefined {
  const { gate, hold, idleSince, waitingSince, startedAt, createdAt, backlogSince } = task;
  if (isHeld(task)) {
    const isLong = gate?.kind === hold?.kind && (hold?.until ?? 0) - now >= LONG_HOLD_MS;
    return isLong ? { kind: 'long-hold', since: idleSince ?? waitingSince ?? createdAt } : undefined;
  }
  // A card, an allowance or a sign-in moves it.
  if (gate !== null) return undefined;
  if (task.status === 'open') return parkedWait(task, tasks);
  if (backlogSince !== null) return { kind: 'set-aside', since: backlogSince };
  return standsStill(task, tasks, now)
    ? { kind: 'open-ended-wait', since: idleSince ?? startedAt ?? 0 }
    : undefined;
}

/** What was filed under work that answers a question is a suggestion, and a whole is moved by its parts. */
function parkedWait(task: TaskRecord, tasks: StandingWorkHost['tasks']): Wait | undefined {
  const [, ...mains] = above(tasks, task);
  if (task.waitingOn === 'parts' || mains.some((main) => deliverableOf(main) === 'answer')) return undefined;
  const since = task.waitingSince ?? task.createdAt;
  const prerequisites = tasks.graph.blockers(task.id);
  if (prerequisites.length === 0) return { kind: 'set-aside', since };
  return { kind: 'parked', since, prerequisitesClosed: prerequisites.every(isClosedTask) };
}

/** Whether its crewmate said that nothing moves it, was reminded, and has nothing to wait for that is under way. */
function standsStill(
  { id, activity, idleSince, recoveryRung }: TaskRecord,
  { turns, graph }: StandingWorkHost['tasks'],
  now: number,
): boolean {
  if (activity !== 'idle' || idleSince === null || now - idleSince < IDLE_ROW_MS || recoveryRung === 0)
    return false;
  return turns.standsStill(id) && !graph.blockers(id).some(({ status }) => status === 'active');
}

function isHeld({ hold }: Pick<TaskRecord, 'hold'>): boolean {
  return hold?.kind === 'at-time';
}
