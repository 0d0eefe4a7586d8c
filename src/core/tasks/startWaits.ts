import { candidateHead } from '../../shared/records/mergeApproval.ts';
import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import { approvalOf } from './approval.ts';
import type { TaskPolicyReads } from './policies.ts';
import type { TaskWriter } from './taskWriter.ts';

/** An approved version of earlier work that a task may start on before that work is merged. */
export interface ApprovedBase {
  readonly task: TaskRecord;
  readonly branch: string;
  readonly head: string;
}

/** Closes after which a task's change is in its project. */
const PUT_IN = ['merged', 'landed'];

/** Decides which waits still hold a task's start, and so which tasks may start now. */
export class StartWaits {
  readonly #writer: TaskWriter;
  readonly #policies: TaskPolicyReads;

  constructor(writer: TaskWriter, policies: TaskPolicyReads) {
    this.#writer = writer;
    this.#policies = policies;
  }

  blockers(waiterId: string): readonly TaskRecord[] {
    const { links, tasks } = this.#writer;
    return links.listTo(waiterId, 'blocks').flatMap(({ fromId }) => tasks.get(fromId) ?? []);
  }

  /** The blockers that still hold the task's start. One that was dropped holds it until the link is removed. */
  waitingOn(waiter: TaskRecord): readonly TaskRecord[] {
    return this.blockers(waiter.id).filter((blocker) => !this.#releases(blocker, waiter));
  }

  /** Work that starts by itself and has nothing left to wait for, the most urgent first. */
  listReady(): readonly TaskRecord[] {
    return this.#writer.tasks
      .listQueued()
      .filter((task) => this.#waitsForNothing(task))
      .toSorted((one, other) => one.priority - other.priority);
  }

  /** Whether it is among that work still. */
  isReady(taskId: string): boolean {
    const task = this.#writer.tasks.get(taskId);
    const isQueued = task?.status === 'open' && task.kind === 'work' && task.startPolicy === 'when-ready';
    return isQueued && this.#waitsForNothing(task);
  }

  #waitsForNothing(task: TaskRecord): boolean {
    const { gate, id } = task;
    if (gate !== null || this.#writer.tasks.liveChildIds(id).length > 0) return false;
    return this.waitingOn(task).length === 0 && this.nothingMerged(task) === undefined;
  }

  /** The approved version that the task starts on while the work it builds on is not merged. */
  approvedBase(waiter: TaskRecord): ApprovedBase | undefined {
    const approved = this.blockers(waiter.id).filter((blocker) => this.#approvalReleases(blocker, waiter));
    const newest = approved.toSorted((one, other) => approvedAt(other) - approvedAt(one))[0];
    const approval = newest && approvalOf(newest);
    return newest && approval && { task: newest, branch: newest.branch, head: candidateHead(approval) };
  }

  /**
   * For work whose effect is outside the code: what it waited for, when all of that closed and none of it reached
   * its project. There is nothing to tell about then.
   */
  nothingMerged(task: TaskRecord): readonly TaskRecord[] | undefined {
    if (task.shape?.side_effect !== true) return undefined;
    const waits = this.blockers(task.id);
    const nothing =
      waits.length > 0 && waits.every((wait) => isClosedTask(wait) && !this.#reachedProject(wait));
    return nothing ? waits : undefined;
  }

  #releases(blocker: TaskRecord, waiter: TaskRecord): boolean {
    if (blocker.status === 'done') {
      return blocker.closedReason === 'merged' || !this.#names(waiter, 'needs-merge', blocker);
    }
    return blocker.status !== 'dropped' && this.#approvalReleases(blocker, waiter);
  }

  /** Changes of one project that go in together keep their order, so the next may start on an approved one. */
  #approvalReleases(blocker: TaskRecord, waiter: TaskRecord): boolean {
    if (isClosedTask(blocker) || blocker.repoId !== waiter.repoId) return false;
    if (this.#policies.standing(waiter).delivery.value !== 'queue-pr') return false;
    if (approvalOf(blocker)?.status !== 'standing' || this.#names(waiter, 'needs-merge', blocker))
      return false;
    const [mark] = this.#writer.tasks.references.ofKind(waiter.id, 'start-at-approval');
    if (mark?.targetId === undefined || mark.targetId === blocker.id) return true;
    return mark.targetId !== null && this.#writer.tasks.get(mark.targetId)?.closedReason === 'merged';
  }

  #names(task: TaskRecord, kind: 'needs-merge', other: TaskRecord): boolean {
    return this.#writer.tasks.references.ofKind(task.id, kind).some(({ targetId }) => targetId === other.id);
  }

  /** A wait counts as merged when a part of it was. */
  #reachedProject(task: TaskRecord): boolean {
    const { tasks } = this.#writer;
    return [task.id, ...tasks.childIds(task.id)].some((id) =>
      PUT_IN.includes(tasks.coverageFields(id)?.closedReason ?? ''),
    );
  }
}

function approvedAt(task: TaskRecord): number {
  return approvalOf(task)?.at ?? 0;
}
