import type { ChangePresentationRecord } from '../../shared/records/changeStory.ts';
import type { PendingSettle, TaskActor, TaskRecord } from '../../shared/records/task.ts';
import type { AfterMergeStep } from '../../shared/records/taskAfterMerge.ts';
import type {
  CaptainAllowance,
  CompletionOffer,
  DeliveryFactsOf,
  TaskDelivery,
  WriteAsk,
  WriteOutcome,
} from '../../shared/records/taskDelivery.ts';
import type { ReviewedChange, TaskChange } from '../storage/tasks/changeStore.ts';
import type { AfterMerge, ShownAfterMergeStep } from './afterMerge.ts';
import type { TaskPolicyReads } from './policies.ts';
import type { EventOf, TaskWriter } from './taskWriter.ts';

/** A line on the timeline that is written together with the facts it tells of. */
export type FactsEvent = Omit<EventOf, 'taskId'>;

/** Writes what is known of the changes that tasks deliver. Answers that are boolean say whether anything changed. */
export class TaskDeliveries {
  readonly #writer: TaskWriter;
  readonly #policies: TaskPolicyReads;
  readonly #afterMerge: AfterMerge;

  constructor(writer: TaskWriter, policies: TaskPolicyReads, afterMerge: AfterMerge) {
    this.#writer = writer;
    this.#policies = policies;
    this.#afterMerge = afterMerge;
  }

  /** Adds facts of the change itself to those there; one given as undefined is taken away. */
  recordChangeEvidence(taskId: string, facts: DeliveryFactsOf<'evidence'>, event?: FactsEvent): boolean {
    return this.#recordChange(taskId, facts, event);
  }

  /** Adds facts of the change's checks. */
  recordCheckFacts(taskId: string, facts: DeliveryFactsOf<'checks'>, event?: FactsEvent): boolean {
    return this.#recordChange(taskId, facts, event);
  }

  recordPermissionRecords(taskId: string, records: DeliveryFactsOf<'permissions'>): boolean {
    return this.#record(taskId, records);
  }

  /** Where the task stands on its way in: the captain's reading, its place in a line, what was served of it. */
  recordCourse(taskId: string, facts: DeliveryFactsOf<'course'>): boolean {
    return this.#record(taskId, facts);
  }

  recordApprovedChangeReading(
    taskId: string,
    { mergeAuthorization, versionReadings }: DeliveryFactsOf<'permissions'>,
  ): boolean {
    return this.#record(taskId, { mergeAuthorization, ...(versionReadings && { versionReadings }) });
  }

  setPendingSettle(taskId: string, pendingSettle: PendingSettle | null): void {
    this.#writer.write(() => this.#writer.patch(taskId, { pendingSettle }));
  }

  /** The story of the task's current change, or of the change on another of its branches. */
  changePresentation(taskId: string, branch?: string): ChangePresentationRecord | undefined {
    const task = this.#writer.tasks.get(taskId);
    if (task === undefined) return undefined;
    if (isCurrent(task, branch)) return task.delivery?.presentation;
    return task.delivery?.presentations?.[branch ?? ''];
  }

  updateChangePresentation(
    taskId: string,
    update: (ledger: ChangePresentationRecord | undefined) => ChangePresentationRecord,
    branch?: string,
  ): void {
    this.#writer.write(() => {
      const next = update(this.changePresentation(taskId, branch));
      const task = this.#writer.mustGet(taskId);
      const others = { ...task.delivery?.presentations, [branch ?? '']: next };
      this.#record(taskId, isCurrent(task, branch) ? { presentation: next } : { presentations: others });
    });
  }

  /** The task's own change, once there is one. */
  changeFor(taskId: string): TaskChange | undefined {
    return this.#writer.tasks.changes.get(taskId);
  }

  /** The changes that the task reviews or merges beside its own. */
  changesFor(taskId: string): readonly ReviewedChange[] {
    return this.#writer.tasks.changes.reviewed(taskId);
  }

  recordReviewedChange(taskId: string, change: ReviewedChange): void {
    const writer = this.#writer;
    writer.write(() => {
      writer.tasks.changes.saveReviewed(taskId, change, writer.now);
      writer.touched(taskId);
    });
  }

  /** Keeps an outside write that waits for the captain; one that is kept already stays in its place. */
  keepWriteAsk(taskId: string, ask: WriteAsk): void {
    this.#changeAsks(taskId, (asks) =>
      asks.some(({ id }) => id === ask.id)
        ? asks.map((other) => (other.id === ask.id ? ask : other))
        : [...asks, ask],
    );
  }

  /**
   * Hands out a kept write to be sent, once. It stays on the record as taken, so that nobody sends it again when its
   * outcome was lost.
   */
  takeWriteAsk(taskId: string, askId: string): WriteAsk | undefined {
    return this.#writer.write(() => {
      const ask = this.#delivery(taskId).writeAsks?.find(({ id }) => id === askId);
      // Where something took its place, its outcome is there before it was ever taken.
      if (ask === undefined || ask.takenAt !== undefined || ask.outcome !== undefined) return undefined;
      const takenAt = this.#writer.now;
      this.#changeAsks(taskId, (asks) =>
        asks.map((other) => (other.id === askId ? { ...ask, takenAt } : other)),
      );
      return ask;
    });
  }

  recordWriteAskOutcome(taskId: string, askId: string, outcome: WriteOutcome): void {
    this.#changeAsks(taskId, (asks) => asks.map((ask) => (ask.id === askId ? { ...ask, outcome } : ask)));
  }

  /** Marks a reader of unsafe data as holding something of the captain's. What it held before stays. */
  markReaderHolds(taskId: string, what: string): boolean {
    return this.#writer.write(() => {
      const held = this.#delivery(taskId).readerHolds ?? [];
      if (held.some((hold) => hold.what === what)) return false;
      return this.#record(taskId, { readerHolds: [...held, { what, at: this.#writer.now }] });
    });
  }

  /** Keeps a yes of the captain. Its time and revision tell it apart from a later one on the same card. */
  recordAllowance(taskId: string, yes: Pick<CaptainAllowance, 'words' | 'covers' | 'card'>): void {
    this.#writer.write(() => {
      const standing = this.#delivery(taskId).captainAllowances ?? [];
      const allowance = { ...yes, at: this.#writer.now, revision: this.#writer.seq() };
      this.#record(taskId, { captainAllowances: [...standing, allowance] });
    });
  }

  /** Takes back the yes given on a card; answers whether one stood. */
  withdrawAllowance(taskId: string, card: string): boolean {
    return this.#writer.write(() => {
      const standing = this.#delivery(taskId).captainAllowances ?? [];
      const left = standing.filter((allowance) => allowance.card !== card);
      return this.#record(taskId, { captainAllowances: left.length > 0 ? left : undefined });
    });
  }

  /** Keeps what a merge card offers, each time it is shown or drawn anew. */
  recordCompletionOffer(taskId: string, offer: CompletionOffer): void {
    this.#writer.write(() => {
      const offers = this.#delivery(taskId).completionOffers ?? [];
      this.#record(taskId, { completionOffers: [...offers, offer] });
    });
  }

  /** Keeps on which card and offer the captain clicked to merge. */
  recordMergeClick(taskId: string, cardId: string, offerId: string): boolean {
    return this.#record(taskId, { mergeClick: { cardId, offerId } });
  }

  /** Why the first faulty step can't follow the task's merge. */
  afterMergeRefusal(mergedId: string, steps: readonly AfterMergeStep[]): string | undefined {
    return this.#afterMerge.refusal(mergedId, steps);
  }

  afterMergeShown(steps: readonly AfterMergeStep[]): readonly ShownAfterMergeStep[] {
    return this.#afterMerge.shown(steps);
  }

  /** Files what was to follow a merge after which the task itself goes on; a merged close does it by itself. */
  activateAfterMergeSteps(mergedId: string, mergedBy?: TaskActor): void {
    this.#afterMerge.activate(mergedId, mergedBy);
  }

  #recordChange(taskId: string, facts: Partial<TaskDelivery>, event: FactsEvent | undefined): boolean {
    const writer = this.#writer;
    return writer.write(() => {
      const mode = this.#policies.of(writer.mustGet(taskId)).delivery.value;
      const changed = this.#record(taskId, { ...facts, mode });
      if (event) writer.addEvent({ ...event, taskId });
      return changed;
    });
  }

  #record(taskId: string, facts: Partial<TaskDelivery>): boolean {
    const writer = this.#writer;
    return writer.write(() => {
      if (!writer.tasks.delivery.patch(taskId, facts)) return false;
      writer.touched(taskId);
      // An approval lets the next change of a batch start.
      if (Object.hasOwn(facts, 'mergeAuthorization')) writer.moved(taskId);
      writer.tasks.changes.project(writer.mustGet(taskId));
      return true;
    });
  }

  #changeAsks(taskId: string, change: (asks: readonly WriteAsk[]) => WriteAsk[]): void {
    this.#writer.write(() =>
      this.#record(taskId, { writeAsks: change(this.#delivery(taskId).writeAsks ?? []) }),
    );
  }

  #delivery(taskId: string): TaskDelivery {
    return this.#writer.mustGet(taskId).delivery ?? {};
  }
}

function isCurrent(task: TaskRecord, branch: string | undefined): boolean {
  return branch === undefined || branch === task.branch;
}
