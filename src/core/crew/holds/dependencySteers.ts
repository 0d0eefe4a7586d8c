import { waitsInLine } from '../../../shared/records/batch.ts';
import { candidateHead } from '../../../shared/records/mergeApproval.ts';
import { isClosedTask, type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { approvalOf } from '../../tasks/approval.ts';
import { standingDependencyWaits } from '../../tasks/standingWaits.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import {
  baseApprovalEndedWake,
  baseClosedUnmergedWake,
  baseMovedWake,
  dependencyClosedWake,
  mergeLineWake,
  waitMovedWake,
} from '../../wakes/dependencies.ts';
import type { TypedWake } from '../../wakes/wake.ts';

export interface DependencySteersHost {
  readonly tasks: Pick<TaskService, 'get' | 'graph' | 'resolve'>;
  readonly inbox: Pick<InboxStore, 'woken'>;
  /** Hands the words to the task's crewmate, as its next turn where it is idle. */
  readonly steer: (taskId: string, wake: TypedWake) => void;
}

/** Tells a crewmate, once each, what becomes of the work that its own waits for or is built on. */
export function steerByDependencies(host: DependencySteersHost, task: TaskRecord): void {
  // Begun work in the backlog goes on with a word, and hears of it then. A program's script hears of its own tasks alone.
  if (task.backlogSince !== null || task.shape?.program) return;
  for (const wake of [...waitNews(host, task), ...baseNews(host, task)]) {
    if (wake.once !== undefined && !host.inbox.woken(task.id, wake.once)) host.steer(task.id, wake);
  }
}

function waitNews({ tasks }: DependencySteersHost, task: TaskRecord): readonly TypedWake[] {
  const waits = standingDependencyWaits(tasks, task);
  const heard = new Set<string>();
  return waits.flatMap(({ kind, on }) => {
    if (heard.has(on.id)) return [];
    heard.add(on.id);
    const replaced = kind === 'blocks' ? replacedWaits(tasks, task, on) : [];
    if (!isClosedTask(on)) return replaced.map((old) => waitMovedWake(old, on));
    return closedSinceStart(on, task) ? [dependencyClosedWake(on, kind, replaced.map(taskHandle))] : [];
  });
}

/** The tasks whose waits this one took over: a wait moves in the same write in which its task is replaced. */
function replacedWaits(
  tasks: Pick<TaskService, 'get' | 'graph'>,
  waiter: TaskRecord,
  on: TaskRecord,
): readonly TaskRecord[] {
  const replacing = tasks.graph.linksTo(on.id, 'replaced-by');
  if (replacing.length === 0) return [];
  const since = tasks.graph.linksTo(waiter.id, 'blocks').find(({ fromId }) => fromId === on.id)?.createdAt;
  return replacing.flatMap(({ fromId, createdAt }) => (createdAt === since ? (tasks.get(fromId) ?? []) : []));
}

function baseNews({ tasks }: DependencySteersHost, task: TaskRecord): readonly TypedWake[] {
  const { builtOn } = task;
  const base =
    builtOn && (builtOn.taskId === undefined ? tasks.resolve(builtOn.key) : tasks.get(builtOn.taskId));
  if (!builtOn || !base) return [];
  if (isClosedTask(base)) {
    const isIn = base.closedReason === 'merged' || base.closedReason === 'landed';
    return isIn || !closedSinceStart(base, task) ? [] : [baseClosedUnmergedWake(base)];
  }
  const approval = approvalOf(base);
  if (approval === undefined) return [];
  if (approval.status !== 'standing') return [baseApprovalEndedWake(base, candidateHead(approval))];
  const head = candidateHead(approval);
  if (head !== builtOn.head) return [baseMovedWake(base, head)];
  return waitsInLine(base.delivery?.queueStatus) ? [mergeLineWake(base, head)] : [];
}

/** What had closed before the work began is in its brief. */
function closedSinceStart(on: TaskRecord, { startedAt }: TaskRecord): boolean {
  return on.closedAt !== null && on.closedAt > (startedAt ?? 0);
}
