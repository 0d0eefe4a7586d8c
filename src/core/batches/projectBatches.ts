import type { BatchHold, BatchRecord, OpenBatch, WrittenVersion } from '../../shared/records/batch.ts';
import { checksOverall, isOpenCheck, isRedCheck } from '../../shared/records/changeChecks.ts';
import type { QueuePlace } from '../common/queueOfOne.ts';
import { branchAtHost } from '../forge/branchAtHost.ts';
import type { Forge, ForgeChecks } from '../forge/forge.ts';
import type { BatchesOptions, BatchProject } from './batchesOptions.ts';
import { BATCH_WORDS } from './batchWords.ts';
import { held, isSameVersion, pruned, writtenIn } from './record/course.ts';
import { freedOfClash, type OpenPatch, withdraw, withOpen } from './record/line.ts';

/** Checks that begin late are not there yet right after a push. */
const CHECKS_BEGIN_MS = 2 * 60_000;

export interface BatchChecks {
  readonly overall: 'green' | 'red' | 'pending';
  readonly failed: readonly string[];
  /** Checks that were cancelled, skipped or are not over; absent where not all are known. */
  readonly notRun?: readonly string[];
  readonly items: ForgeChecks['items'];
}

/** One project's batches, for as long as one piece of work has them to itself. */
export class ProjectBatches {
  readonly project: BatchProject;
  readonly forge: Forge;
  readonly options: BatchesOptions;
  readonly #place: QueuePlace;
  /** What holds the batch was found to hold it still. */
  #holds = false;

  constructor(options: BatchesOptions, project: BatchProject, forge: Forge, place: QueuePlace) {
    this.options = options;
    this.project = project;
    this.forge = forge;
    this.#place = place;
  }

  get record(): BatchRecord {
    return this.options.records.read(this.project.id);
  }

  get open(): OpenBatch | undefined {
    return this.record.open;
  }

  save(record: BatchRecord): void {
    if (record !== this.record) this.options.records.save(this.project.id, record);
  }

  /** Changes the open batch; a field that is given as undefined goes. */
  patch(patch: OpenPatch): void {
    this.save(withOpen(this.record, patch));
  }

  /** The batch as people read of it. */
  get named(): { readonly project: string; readonly label: string } {
    const { number, branch = '' } = this.open ?? {};
    return { project: this.project.name, label: this.forge.label({ number, branch }) };
  }

  /** Lets the tasks read where their changes stand. They queue here themselves, so others may go ahead meanwhile. */
  async settle(taskIds: readonly string[]): Promise<void> {
    if (taskIds.length > 0) await this.#place.letGoWhile(() => this.options.tasks.settle(taskIds));
  }

  /** Has the tasks of what merged close with it. One that could not is asked again with the next look. */
  async settleMerged(): Promise<void> {
    const { tasks } = this.options;
    const unheard = this.record.receipts.filter(({ heard }) => !heard);
    if (unheard.length === 0) return;
    const told = await this.#place.letGoWhile(() => tasks.merged(unheard));
    const { record } = this;
    const receipts = record.receipts.map((receipt) =>
      told.some((one) => isSameVersion(one, receipt)) ? { ...receipt, heard: true as const } : receipt,
    );
    this.save({ ...record, receipts });
  }

  /** Takes out whatever no approval covers any more. */
  async dropUnapproved(): Promise<void> {
    const { tasks, now } = this.options;
    const { line, open } = this.record;
    const gone = [...line, ...(open?.members ?? [])].filter(
      ({ taskId, head }) => !tasks.approval(taskId, head),
    );
    const left = gone.reduce((record, { taskId }) => withdraw(record, taskId), this.record);
    this.save(pruned(left, tasks.isClosed, now()));
    await this.#freeClashed();
  }

  /** A change that only clashed with one that has left is judged anew. */
  async #freeClashed(): Promise<void> {
    const { record } = this;
    const { tasks } = this.options;
    // A merged change's receipt goes before its task does.
    const freed = freedOfClash(record).filter(({ ahead = '' }) => !tasks.hasMerged(ahead));
    if (freed.length === 0) return;
    this.save({ ...record, leftOut: record.leftOut.filter((entry) => !freed.includes(entry)) });
    for (const { change } of freed) tasks.taskNote(change.taskId, BATCH_WORDS.clashLeft());
    await this.settle(freed.map(({ change }) => change.taskId));
  }

  /** Holds the open batch; a hold that is there already says nothing again. */
  hold(hold: Omit<BatchHold, 'at' | 'head'>): void {
    const { open } = this;
    if (!open) return;
    this.#holds = true;
    const { hold: before, head } = open;
    if (before?.head === head && before.reason === hold.reason && before.detail === hold.detail) return;
    this.save(held(this.record, { ...hold, at: this.options.now(), head }));
    const now = this.open;
    if (now?.hold) this.options.tasks.held(this.project, { ...now, hold: now.hold }, this.named.label);
  }

  /** The host can't say yet whether what held the batch still does. */
  keepHold(): void {
    this.#holds = true;
  }

  /** Ends a hold that nothing holds any more. */
  endPassedHold(): void {
    if (this.open?.hold?.reread && !this.#holds) this.patch({ hold: undefined });
  }

  /** Moves the batch's branch to a version. That it is on its way is saved before it leaves. */
  async push(head: string, members: readonly WrittenVersion[]): Promise<void> {
    await this.settlePush();
    const { git, now } = this.options;
    const { branch, pushed } = this.open ?? {};
    if (branch === undefined) throw new Error('No batch is open');
    const pushing = { head, members: writtenIn(members), at: now() };
    this.patch({ pushing });
    await git.push(this.project, branch, head, pushed?.head);
    this.patch({ pushed: { ...pushing, at: now() }, earlier: pushed, pushing: undefined });
  }

  /** Reads whether a push arrived that nobody heard of. */
  async settlePush(): Promise<void> {
    const { branch, pushing, pushed: earlier } = this.open ?? {};
    if (branch === undefined || !pushing) return;
    const at = await branchAtHost(this.forge, branch);
    this.patch({ pushing: undefined, ...(at === pushing.head && { pushed: pushing, earlier }) });
  }

  /** The checks of a version on the batch's branch. */
  async checksAt(head: string): Promise<BatchChecks> {
    const { open, forge, options } = this;
    if (!open) throw new Error('No batch is open');
    const { number, branch, members, pushed } = open;
    const { items, complete } = await forge.checks(
      { branch, headSha: head, ...(number !== undefined && { number }) },
      head,
    );
    if (items.length > 0) options.tasks.checksRun(this.project.id);
    const absenceDeclared =
      options.now() - (pushed?.at ?? 0) >= CHECKS_BEGIN_MS &&
      members.every((member) => options.tasks.declaredAbsent(member.taskId, member.head));
    const isNotRun = (check: (typeof items)[number]) =>
      isOpenCheck(check) || check.state === 'cancelled' || check.state === 'skipped';
    return {
      overall: checksOverall({ items: items.map((item) => ({ ...item })), complete, absenceDeclared }),
      failed: [...new Set(items.filter(isRedCheck).map(({ name }) => name))],
      ...(complete && { notRun: items.filter(isNotRun).map(({ name }) => name) }),
      items,
    };
  }
}
