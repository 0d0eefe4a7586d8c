import { candidateHead } from '../../shared/records/mergeApproval.ts';
import {
  isClosedTask,
  type TaskActor,
  type TaskKind,
  type TaskRecord,
  taskHandle,
} from '../../shared/records/task.ts';
import type { ConcernedEvent, TaskRelation } from '../../shared/records/taskEvent.ts';
import type { TaskLink, TaskLinkType } from '../../shared/records/taskLink.ts';
import { approvalOf, mergedAt } from './approval.ts';
import { named, type SettleRefusal, TaskGraphRefusal } from './refusals.ts';
import { changeShape } from './shapes.ts';
import type { ApprovedBase, StartWaits } from './startWaits.ts';
import type { TaskWriter } from './taskWriter.ts';
import { pathTo, type Step, walkTasks } from './walk.ts';
import {
  circleRefusal,
  circleWords,
  LINKED_WORDS,
  openBlockerRefusal,
  openPartsRefusal,
  UNLINKED_WORDS,
} from './words.ts';

/** On which end of a link its lines stand, and how that end stands to the other. */
const LINE_OF_LINK = {
  blocks: { on: 'to', relation: 'waiter' },
  'discovered-from': { on: 'from', relation: 'follow-up' },
  'replaced-by': { on: 'to', relation: 'replacement' },
  related: { on: 'from', relation: 'related' },
} as const satisfies Record<TaskLinkType, { on: 'from' | 'to'; relation: TaskRelation }>;

/** A task that carries another's work on, and when it came to. */
export interface Continuation {
  readonly id: string;
  readonly at: number;
}

/** Where a chain of waits stops. */
export interface WaitChain {
  /** The first task that is waited for. */
  readonly on: string;
  /** The last live task of the chain, when it is another. */
  readonly end?: string;
  /** The time until which the last task is held. */
  readonly until?: number;
  /** The last task waits for an update. */
  readonly update?: true;
}

/** How tasks stand to one another: links, parts, and what waits for what. */
export class TaskGraph {
  static readonly mergedAt = mergedAt;
  readonly #writer: TaskWriter;
  readonly #waits: StartWaits;

  constructor(writer: TaskWriter, waits: StartWaits) {
    this.#writer = writer;
    this.#waits = waits;
  }

  /**
   * Joins two tasks; answers false when they were joined like this already. A wait holds the waiter's start, and
   * with `holdsMerge` also its merge and its close as done. One that would make work wait for itself is refused.
   */
  link(
    fromId: string,
    toId: string,
    type: TaskLinkType,
    actor: TaskActor,
    { holdsMerge = false }: { readonly holdsMerge?: boolean } = {},
  ): boolean {
    const writer = this.#writer;
    return writer.write(() => {
      const before = writer.links.get({ fromId, toId, type });
      if (before && (before.holdsMerge || !holdsMerge)) return false;
      const ends = { from: writer.mustGet(fromId), to: writer.mustGet(toId) };
      if (fromId === toId) throw new TaskGraphRefusal(`${taskHandle(ends.from)} can't be linked to itself.`);
      if (type === 'blocks') this.#refuseCircle(ends.from, ends.to);
      this.#put({ fromId, toId, type, actor, createdAt: writer.now, holdsMerge });
      if (before) return true;
      this.#note('linked', type, ends, actor);
      if (type === 'replaced-by') this.#moveWaits(fromId, toId, actor);
      return true;
    });
  }

  /** Answers false when there was no such link. A wait that is removed and added again is like any new one. */
  unlink(fromId: string, toId: string, type: TaskLinkType, actor: TaskActor): boolean {
    const writer = this.#writer;
    return writer.write(() => {
      if (!writer.links.remove({ fromId, toId, type })) return false;
      const ends = { from: writer.mustGet(fromId), to: writer.mustGet(toId) };
      this.#changed(fromId, toId);
      if (type === 'blocks') this.#renameWait(ends.to, fromId, undefined, actor);
      this.#note('unlinked', type, ends, actor);
      return true;
    });
  }

  /**
   * Makes a waiter of the source wait for the carrier instead. Answers false, and changes nothing, when there was
   * no such wait or when work would wait for itself.
   */
  carryWait(sourceId: string, waiterId: string, carrierId: string, actor: TaskActor): boolean {
    const writer = this.#writer;
    return writer.write(() => {
      const wait = writer.links.get({ fromId: sourceId, toId: waiterId, type: 'blocks' });
      if (!wait || carrierId === waiterId || this.circle(carrierId, waiterId)) return false;
      const there = writer.links.get({ fromId: carrierId, toId: waiterId, type: 'blocks' });
      writer.links.remove(wait);
      this.#put({
        ...wait,
        fromId: carrierId,
        actor,
        createdAt: writer.now,
        holdsMerge: wait.holdsMerge || there?.holdsMerge === true,
      });
      this.#changed(sourceId);
      this.#renameWait(writer.mustGet(waiterId), sourceId, carrierId, actor);
      return true;
    });
  }

  blockers(waiterId: string): readonly TaskRecord[] {
    return this.#waits.blockers(waiterId);
  }

  /** The blockers that still hold the task's start. */
  waitingOn(waiterId: string): readonly TaskRecord[] {
    return this.#waits.waitingOn(this.#writer.mustGet(waiterId));
  }

  /** The blockers that still hold the task's merge and its close as done. */
  blockersHoldingClose(waiterId: string): readonly TaskRecord[] {
    const { links, tasks } = this.#writer;
    const { builtOn } = this.#writer.mustGet(waiterId);
    return links
      .listTo(waiterId, 'blocks')
      .filter(({ holdsMerge }) => holdsMerge)
      .flatMap(({ fromId }) => tasks.get(fromId) ?? [])
      .filter((blocker) => !isClosedTask(blocker) && !mergesFirst(blocker, builtOn));
  }

  /** Why the task can't be merged or closed as done while something it waits for is open. */
  blockerRefusal(waiterId: string): SettleRefusal | undefined {
    const [blocker] = this.blockersHoldingClose(waiterId);
    if (blocker === undefined) return undefined;
    const waiter = this.#writer.mustGet(waiterId);
    const link = { from: taskHandle(blocker), to: taskHandle(waiter), type: 'blocks', remove: true };
    return {
      refused: 'blocked',
      task: named(waiter),
      tasks: [named(blocker)],
      ways: [{ label: 'Remove the wait', tool: 'link_tasks', args: link }],
      text: openBlockerRefusal(waiter, blocker),
    };
  }

  /**
   * Why a task can't be closed while parts of it are open. Where saved parents form a loop, a task above this one
   * doesn't count as its part, or neither could ever close.
   */
  partsRefusal(parent: TaskRecord): SettleRefusal | undefined {
    const { tasks } = this.#writer;
    const parts = tasks.listLiveChildren(parent.id);
    if (parts.length === 0) return undefined;
    const above = new Set([...this.above(parent.id)].slice(1).map(({ id }) => id));
    const open = parts.filter(({ id }) => !above.has(id));
    if (open.length === 0) return undefined;
    return {
      refused: 'children-open',
      task: named(parent),
      tasks: open.map(named),
      ways: [],
      text: openPartsRefusal(parent, open),
    };
  }

  /** The task and those that it is a part of, the nearest first. */
  above(id: string): Generator<Step, void, undefined> {
    return walkTasks([id], (at) => [this.#writer.tasks.standing(at)?.parentId ?? []].flat());
  }

  liveWaiters(blockerId: string): readonly TaskRecord[] {
    const { links, tasks } = this.#writer;
    return links
      .listFrom(blockerId)
      .flatMap(({ type, toId }) => (type === 'blocks' ? (tasks.get(toId) ?? []) : []))
      .filter((waiter) => !isClosedTask(waiter));
  }

  /** Open work that starts by itself once nothing holds it. */
  listQueued(): readonly TaskRecord[] {
    return this.#writer.tasks.listQueued();
  }

  listReady(): readonly TaskRecord[] {
    return this.#waits.listReady();
  }

  isReady(taskId: string): boolean {
    return this.#waits.isReady(taskId);
  }

  approvedBase(task: TaskRecord): ApprovedBase | undefined {
    return this.#waits.approvedBase(task);
  }

  nothingMerged(task: TaskRecord): readonly TaskRecord[] | undefined {
    return this.#waits.nothingMerged(task);
  }

  /** The earlier work on whose version the task was started, while that work is not merged. */
  unmergedBuiltOn(task: TaskRecord): ApprovedBase | undefined {
    const { builtOn } = task;
    const base = builtOn && this.#writer.tasks.resolve(builtOn.taskId ?? builtOn.key);
    if (!base || base.closedReason === 'merged') return undefined;
    return { task: base, branch: builtOn.branch, head: builtOn.head };
  }

  /** Open work that was to build on a task which this one replaced builds on this one, once it has answered. */
  carryAnswer(answerId: string, actor: TaskActor): void {
    const writer = this.#writer;
    const { references } = writer.tasks;
    if (!writer.tasks.answered(answerId)) return;
    const replaced = (id: string) => writer.links.listTo(id, 'replaced-by').map(({ fromId }) => fromId);
    for (const { id } of walkTasks(replaced(answerId), replaced)) {
      if (writer.tasks.answered(id)) continue;
      for (const { taskId, ref } of references.naming(id, 'basis')) {
        if (writer.mustGet(taskId).status !== 'open') continue;
        changeShape(writer, taskId, { basis: answerId }, actor);
        const text = `builds on the answer of ${taskHandle(writer.mustGet(answerId))}, not of ${ref}`;
        writer.addEvent({ taskId, actor, kind: 'note', text, data: { news: false } });
      }
    }
  }

  /** The task of that id or key; a name that no task has is refused in words. */
  mustResolve(reference: string): TaskRecord {
    return this.#writer.tasks.resolve(reference) ?? this.#writer.mustGet(reference);
  }

  count(status: 'open' | 'active', kind: TaskKind): number {
    return this.#writer.tasks.countLive(status, kind);
  }

  /** The lines of other tasks that concern this one. */
  concerning(id: string): readonly ConcernedEvent[] {
    return this.#writer.events.concerning(id);
  }

  children(parentId: string): readonly TaskRecord[] {
    const { tasks } = this.#writer;
    return tasks.childIds(parentId).flatMap((id) => tasks.get(id) ?? []);
  }

  /** The parts that are not closed. */
  liveParts(parentId: string): readonly TaskRecord[] {
    return this.#writer.tasks.listLiveChildren(parentId);
  }

  /** Open work that waits for a word although it has begun, or is a part of other work. */
  listSetAside(): readonly TaskRecord[] {
    return this.#writer.tasks.listSetAside();
  }

  /** The follow-ups that were filed from a task. */
  discoveredFrom(originId: string): readonly TaskRecord[] {
    const { links, tasks } = this.#writer;
    return links.listTo(originId, 'discovered-from').flatMap(({ fromId }) => tasks.get(fromId) ?? []);
  }

  /** The tasks that a follow-up was found on. */
  discoveredOrigins(followUpId: string): readonly TaskRecord[] {
    const { links, tasks } = this.#writer;
    return links
      .listFrom(followUpId)
      .flatMap(({ type, toId }) => (type === 'discovered-from' ? (tasks.get(toId) ?? []) : []));
  }

  /** The key of the task that replaced this one. */
  replacementOf(id: string): string | undefined {
    const replacement = this.#replacements(id).at(-1);
    const task = replacement === undefined ? undefined : this.#writer.tasks.standing(replacement);
    return task && taskHandle(task);
  }

  /** The tasks that carry a task's work on: its replacement, and what the app filed after its merge. */
  continuations(id: string): readonly Continuation[] {
    const { links, tasks } = this.#writer;
    const replacements = links.listFrom(id).filter(({ type }) => type === 'replaced-by');
    const steps = tasks.references.naming(id, 'continues').flatMap(({ taskId }) => {
      const step = tasks.standing(taskId);
      return step ? [{ id: taskId, at: step.createdAt }] : [];
    });
    return [...replacements.map(({ toId, createdAt }) => ({ id: toId, at: createdAt })), ...steps];
  }

  linksTo(id: string, type: TaskLinkType): readonly TaskLink[] {
    return this.#writer.links.listTo(id, type);
  }

  // Waits for the export of tasks.
  allLinks(): readonly TaskLink[] {
    return this.#writer.links.all();
  }

  /** Where the task's chain of waits stops, for work that waits for other live work. */
  waitChain(task: TaskRecord): WaitChain | undefined {
    const first = (id: string) => this.#liveWaitOf(id) ?? [];
    const [, next, ...rest] = [...walkTasks([task.id], first)];
    if (next === undefined) return undefined;
    const { tasks } = this.#writer;
    const last = tasks.get((rest.at(-1) ?? next).id);
    const gate = last?.status === 'active' ? last.gate : null;
    return {
      on: this.#handle(next.id),
      ...(last && rest.length > 0 && { end: taskHandle(last) }),
      ...(gate?.kind === 'at-time' && gate.until !== undefined && { until: gate.until }),
      ...(gate?.kind === 'update' && { update: true }),
    };
  }

  /** The open tasks that review this one's work. */
  openReviews(taskId: string): readonly TaskRecord[] {
    const { references } = this.#writer.tasks;
    return references.naming(taskId, 'review-of').flatMap(({ taskId: id }) => {
      const review = this.#writer.tasks.get(id);
      return review === undefined || isClosedTask(review) ? [] : review;
    });
  }

  hasOpenReview(taskId: string): boolean {
    return this.openReviews(taskId).length > 0;
  }

  /** The review whose verdict a task's change records. */
  verdictReviewOf(task: TaskRecord): TaskRecord | undefined {
    const review = task.delivery?.reviewFrom;
    return review === undefined ? undefined : this.#writer.tasks.resolve(review);
  }

  /** Refuses a part that its whole would wait for although it already waits for that whole. */
  refusePart(part: TaskRecord, whole: TaskRecord): void {
    this.#refuseCircle(part, whole);
  }

  /** The circle that would close if the waiter waited for the blocker: it does when the blocker waits already. */
  circle(blockerId: string, waiterId: string): string | undefined {
    for (const step of walkTasks([blockerId], (id) => this.#waitsOf(id))) {
      if (step.id !== waiterId) continue;
      const { tasks } = this.#writer;
      return circleWords([...pathTo(step), blockerId].map((id) => tasks.standing(id) ?? { id, key: '' }));
    }
    return undefined;
  }

  #refuseCircle(blocker: TaskRecord, waiter: TaskRecord): void {
    const circle = this.circle(blocker.id, waiter.id);
    if (circle !== undefined) throw new TaskGraphRefusal(circleRefusal(blocker, waiter, circle));
  }

  /** What must close before a live task can: those it waits for, and its own parts. */
  #waitsOf(id: string): readonly string[] {
    const { links, tasks } = this.#writer;
    const task = tasks.standing(id);
    if (task === undefined || isClosedTask(task)) return [];
    return [...links.listTo(id, 'blocks').map(({ fromId }) => fromId), ...tasks.liveChildIds(id)];
  }

  #put(link: TaskLink): void {
    this.#writer.links.put(link);
    this.#changed(link.fromId, link.toId);
  }

  #changed(...ids: readonly string[]): void {
    for (const id of ids) {
      this.#writer.touched(id);
      this.#writer.moved(id);
    }
  }

  #note(
    kind: 'linked' | 'unlinked',
    type: TaskLinkType,
    ends: { readonly from: TaskRecord; readonly to: TaskRecord },
    actor: TaskActor,
  ): void {
    const { on, relation } = LINE_OF_LINK[type];
    const task = ends[on];
    const other = on === 'from' ? ends.to : ends.from;
    const words = kind === 'linked' ? LINKED_WORDS : UNLINKED_WORDS;
    this.#writer.addMilestone(
      {
        taskId: task.id,
        actor,
        kind,
        text: words[type](other),
        data: { type, from: ends.from.id, to: ends.to.id },
      },
      [{ taskId: other.id, relation, viaTaskId: task.id }],
    );
  }

  /** What waited for a replaced task waits for its replacement, except where that already waits for it. */
  #moveWaits(replacedId: string, replacementId: string, actor: TaskActor): void {
    for (const waiter of this.liveWaiters(replacedId)) {
      this.carryWait(replacedId, waiter.id, replacementId, actor);
    }
  }

  /** What the waiter says of a wait's blocker, such as that its merge is needed, follows the wait or ends with it. */
  #renameWait(waiter: TaskRecord, from: string, to: string | undefined, actor: TaskActor): void {
    const { references } = this.#writer.tasks;
    const renamed = (kind: 'needs-merge' | 'start-at-approval') =>
      references
        .ofKind(waiter.id, kind)
        .flatMap(({ ref, targetId }) => (targetId === from ? (to ?? []) : (targetId ?? ref)));
    const [mark] = renamed('start-at-approval');
    const shape = { needs_merge: renamed('needs-merge'), start_at_approval: mark };
    changeShape(this.#writer, waiter.id, shape, actor);
  }

  #replacements(id: string): readonly string[] {
    return this.#writer.links.listFrom(id).flatMap(({ type, toId }) => (type === 'replaced-by' ? toId : []));
  }

  /** The first live task that a live one waits for: a blocker, or the review whose verdict its change still lacks. */
  #liveWaitOf(id: string): readonly string[] | undefined {
    const task = this.#writer.tasks.get(id);
    if (task === undefined || isClosedTask(task)) return undefined;
    const waits = [...this.#waits.waitingOn(task), ...this.#openReviews(task)];
    const live = waits.find((wait) => !isClosedTask(wait));
    return live && [live.id];
  }

  /** Reviews that the app raised on the task and whose verdict on their version is not recorded. */
  #openReviews(task: TaskRecord): readonly TaskRecord[] {
    const answered = this.verdictReviewOf(task);
    return this.#writer.tasks.references.naming(task.id, 'review-of').flatMap(({ taskId }) => {
      const review = this.#writer.tasks.get(taskId);
      if (review?.shape?.kind_source !== 'host:review') return [];
      const judged = answered?.id === taskId && task.delivery?.reviewSha === review.delivery?.headSha;
      return judged ? [] : [review];
    });
  }

  #handle(id: string): string {
    return taskHandle(this.#writer.tasks.standing(id) ?? { id, key: '' });
  }
}

/** Work that was started on the blocker's approved version goes in after it anyway, so it need not wait to close. */
function mergesFirst(blocker: TaskRecord, builtOn: TaskRecord['builtOn']): boolean {
  const approval = approvalOf(blocker);
  return (
    builtOn !== null &&
    approval !== undefined &&
    (builtOn.taskId ?? builtOn.key) === (builtOn.taskId ? blocker.id : blocker.key) &&
    builtOn.head === candidateHead(approval)
  );
}
