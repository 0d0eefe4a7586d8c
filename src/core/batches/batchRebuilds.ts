import type { BatchChange, LeftOut } from '../../shared/records/batch.ts';
import { BATCH_WORDS } from './batchWords.ts';
import { CLASHES_BATCH_WORDS } from './combining/leftOutWords.ts';
import type { ProjectBatches } from './projectBatches.ts';
import { isSameVersion } from './record/course.ts';
import { isDeclaredFix } from './record/fixes.ts';
import { builtOnBatch, toldRebuild } from './record/rebuilds.ts';

/** Versions that were tried on a batch's version; asking again after a restart costs one more try. */
const tried = new Set<string>();

/** Changes that wait while a batch is open: tried on it, and built anew where they clash with it. */
export class BatchRebuilds {
  readonly #work: ProjectBatches;

  constructor(work: ProjectBatches) {
    this.#work = work;
  }

  /** Marks those in line that were built on the open batch, or on one that their crewmates were told of. */
  async markBuiltOn(): Promise<void> {
    const { project, options } = this.#work;
    const { line, open, rebuilds = [] } = this.#work.record;
    for (const change of line) {
      if (change.onBatch || isDeclaredFix(this.#work.record, change)) continue;
      const told = rebuilds.filter(({ taskId }) => taskId === change.taskId).map(({ batch }) => batch.head);
      const versions = [...(open ? [open.head] : []), ...told];
      if (versions.length === 0) continue;
      const version = await options.git.builtOnVersion(project, change, versions);
      if (version) this.#mark(change, version);
    }
  }

  #mark({ taskId, head }: BatchChange, version: string): void {
    const { record } = this.#work;
    const onBatch = builtOnBatch(record, taskId, version);
    if (!onBatch) return;
    this.#work.save({
      ...record,
      line: record.line.map((change) =>
        change.taskId === taskId && change.head === head ? { ...change, onBatch } : change,
      ),
      leftOut: record.leftOut.filter((entry) => entry.change.taskId !== taskId),
    });
  }

  /** Tries each change in line once on the open batch; one that clashes keeps its place, and its crewmate hears of it. */
  async tryLine(): Promise<void> {
    await this.markBuiltOn();
    const { project, options } = this.#work;
    const { line, open } = this.#work.record;
    if (!open) return;
    for (const change of line) {
      const key = `${change.head} ${open.head}`;
      if (change.onBatch || tried.has(key) || isDeclaredFix(this.#work.record, change)) continue;
      const { branch, head, baseHead: below } = change;
      // Until what it is built on goes in, it would clash for that alone.
      if (!this.#isBaseIn(change)) continue;
      const asked = { branch, head, ...(below !== undefined && { below }) };
      const clashes = await options.git.clashes(project, asked, open.head);
      tried.add(key);
      if (clashes) this.#tell(change, CLASHES_BATCH_WORDS);
    }
  }

  /**
   * Tells those who have yet to hear why their changes were left out. One that clashed with a change ahead is to be built
   * on the batch that carries it, as soon as that is where its crewmate can fetch it.
   */
  async tellLeftOut(): Promise<void> {
    const { record, open } = this.#work;
    const isPushed = open?.pushed?.head === open?.head;
    const due = record.leftOut.filter(({ untold, ahead }) => {
      const isCarried = open?.members.some(({ taskId }) => taskId === ahead);
      return untold && (isPushed || !isCarried);
    });
    if (due.length === 0) return;
    for (const left of due) this.#tellWhy(left);
    const now = this.#work.record;
    const isTold = ({ change }: LeftOut) => due.some((one) => isSameVersion(one.change, change));
    const leftOut = now.leftOut.map((entry) => (isTold(entry) ? told(entry) : entry));
    this.#work.save({ ...now, leftOut });
    await this.#work.settle(due.map(({ change }) => change.taskId));
  }

  /** Whether the open batch, or the default branch under it, holds what the change is built on. */
  #isBaseIn({ after, baseHead }: BatchChange): boolean {
    const { record, options } = this.#work;
    if (after === undefined) return true;
    return (
      record.open?.members.some((member) => member.taskId === after && member.head === baseHead) ||
      record.receipts.some(({ taskId }) => taskId === after) ||
      options.tasks.hasMerged(after)
    );
  }

  #tellWhy(left: LeftOut): void {
    const { tasks } = this.#work.options;
    const { change, reason, clash, ahead } = left;
    const isCarried = this.#work.open?.members.some(({ taskId }) => taskId === ahead);
    if (clash && isCarried && this.#tell(change, reason)) return;
    tasks.taskNote(change.taskId, BATCH_WORDS.leftOut(reason));
    tasks.leftOut(left);
  }

  #tell(change: BatchChange, reason: string): boolean {
    const { options, open } = this.#work;
    const { record, fresh } = toldRebuild(this.#work.record, change, options.now());
    if (!open || !fresh) return false;
    this.#work.save(record);
    options.tasks.taskNote(change.taskId, BATCH_WORDS.rebuild(reason, open.head));
    options.tasks.rebuild({ taskId: change.taskId, head: change.head }, open, reason, this.#work.named.label);
    return true;
  }
}

function told({ untold: _untold, ...left }: LeftOut): LeftOut {
  return left;
}
