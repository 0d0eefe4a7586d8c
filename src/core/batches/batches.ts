import { errorWords } from '../../shared/common/errorWords.ts';
import { keepsCommits } from '../../shared/forge/forgeKinds.ts';
import type {
  BatchAnswer,
  BatchChange,
  BatchPlace,
  BatchRecord,
  BatchSendBack,
  BatchStatus,
  OpenBatch,
} from '../../shared/records/batch.ts';
import { QueuesOfOne } from '../common/queueOfOne.ts';
import { ForgeError, isTransientForgeFailure } from '../forge/failures.ts';
import { FailedProgramError } from '../processes/runProgram.ts';
import type { AwaitedFix, ProjectBatches as BatchCalls } from '../settling/settlingCore.ts';
import type { BatchesOptions } from './batchesOptions.ts';
import { passOver } from './batchPass.ts';
import { UnreadableBatches } from './batchRecords.ts';
import { BATCH_WORDS, SQUASH_ONLY_WORDS } from './batchWords.ts';
import { closeBatch, recordClosed, recordMerged } from './formBatch.ts';
import { ProjectBatches } from './projectBatches.ts';
import { release, sentBack } from './record/course.ts';
import { declared } from './record/fixes.ts';
import { enqueue, revise, withdraw, withOpen } from './record/line.ts';
import { batchStatus, standing } from './record/places.ts';

/** So many looks in a row fail for the same reason before anybody hears of it. */
const STUCK_LOOKS = 3;

/**
 * The one owner of every project's batches: approved changes go in line, are combined into one pull request with a commit
 * each, and merge together. All work on one project happens one piece after the other.
 */
export class Batches implements BatchCalls {
  readonly #options: BatchesOptions;
  readonly #queues = new QueuesOfOne<string>();
  readonly #passing = new Set<string>();
  /** The projects whose looks fail one after the other, and how often they did for the same reason. */
  readonly #stuck = new Map<string, { readonly reason: string; readonly looks: number }>();
  #isClosed = false;

  constructor(options: BatchesOptions) {
    this.#options = options;
  }

  record(projectId: string): BatchRecord {
    return this.#options.records.read(projectId);
  }

  open(projectId: string): OpenBatch | undefined {
    return this.record(projectId).open;
  }

  standing(projectId: string, taskId: string, head: string): BatchPlace | undefined {
    return standing(this.record(projectId), taskId, head);
  }

  status(projectId: string, taskId: string, head: string): BatchStatus | undefined {
    return batchStatus(this.standing(projectId, taskId, head));
  }

  /** Puts an approved version in line. */
  enqueue(projectId: string, change: BatchChange): Promise<void> {
    return this.#change(projectId, (record) => enqueue(record, change));
  }

  /** Takes a task's change out, wherever it stands. */
  withdraw(projectId: string, taskId: string): Promise<void> {
    return this.#change(projectId, (record) => withdraw(record, taskId));
  }

  /** Gives a change other words at the same version. */
  revise(projectId: string, change: BatchChange): Promise<void> {
    return this.#change(projectId, (record) => revise(record, change));
  }

  /** Answers a held batch. Words come back where it is no longer held at the version that the answer is about. */
  answer(
    projectId: string,
    answer: BatchAnswer,
    { awaits, fix }: AwaitedFix = {},
  ): Promise<string | undefined> {
    return this.#work(projectId, async (work) => {
      if (work.open?.hold?.head !== answer.head) return BATCH_WORDS.ended;
      if (await hasMerged(work)) return BATCH_WORDS.ended;
      const members = work.open.members.map(({ taskId }) => taskId);
      if (answer.action === 'send-back' && !answer.changes.every(({ taskId }) => members.includes(taskId)))
        return BATCH_WORDS.notCarried;
      if (fix) work.save(declared(work.record, fix.taskId, fix.head));
      if (answer.action === 'try-again') {
        takeApprovedFixes(work);
        work.save(release(work.record));
        work.options.tell(BATCH_WORDS.retried(work.named));
      } else {
        sendBack(work, answer.changes, awaits);
      }
      // It is saved: what can't be reached now is done by the next look.
      if (awaits === undefined)
        await passOver(work).catch((error: unknown) => this.#failed(projectId, error));
      return undefined;
    });
  }

  /** Records that a task's change mends the held batch, and with a commit, that whoever brings it does. */
  declareFix(projectId: string, taskId: string, head?: string, heldAt?: string): Promise<string | undefined> {
    return this.#declare(projectId, heldAt, (record) => declared(record, taskId, head));
  }

  /** The held version's failed checks passed when they ran again: it merges as it is. */
  declarePassed(projectId: string, heldAt: string): Promise<string | undefined> {
    return this.#declare(projectId, heldAt, (record) =>
      record.open?.stale ? BATCH_WORDS.leftSince : withOpen(record, { passed: heldAt }),
    );
  }

  /** Refuses batches for a project that would turn all of a batch's changes into one commit. */
  async refuseSquashOnly(projectId: string): Promise<void> {
    const ways = await this.#options
      .forgeFor(projectId)
      ?.mergeWays()
      .catch(() => undefined);
    if (ways && !keepsCommits(ways)) throw new Error(SQUASH_ONLY_WORDS);
  }

  /**
   * Ends a project's batches, since its changes will go another way. Each approved merge runs again once they do; at
   * another address no approval stands.
   */
  leave(projectId: string, isMoved: boolean): Promise<void> {
    return this.#work(projectId, async (work) => {
      if (work.open && (await this.#closes(work, isMoved)) === 'open') throw new Error(BATCH_WORDS.staysOpen);
      const { line, leftOut } = work.record;
      work.save({ ...work.record, line: [], leftOut: [] });
      const changes = [...line, ...leftOut.map(({ change }) => change)];
      for (const change of changes) {
        if (isMoved) work.options.tasks.addressMoved(change, BATCH_WORDS.moved);
        else work.options.tasks.settleLater(change.taskId);
      }
    });
  }

  /** A host that the project leaves for good may be gone itself, and keeps nobody from moving on. */
  async #closes(work: ProjectBatches, isMoved: boolean): Promise<'open' | 'ended'> {
    try {
      return await closeBatch(work);
    } catch (error) {
      if (!isMoved || !(error instanceof ForgeError)) throw error;
      console.warn(`[batches] ${work.named.label} stays open on ${work.forge.place}: ${error.message}`);
      return recordClosed(work);
    }
  }

  /** The app ends. A look that still runs breaks off wherever it is, and the next run of the app goes on from there. */
  close(): void {
    this.#isClosed = true;
  }

  /** Looks at every project that has something of batches. One whose last look still runs is left to it. */
  pass(): void {
    for (const projectId of this.#options.records.busy()) {
      // One that lies on no such host any more has nobody to ask.
      if (this.#passing.has(projectId) || !this.#options.forgeFor(projectId)) continue;
      this.#passing.add(projectId);
      this.passOver(projectId)
        .then(() => this.#stuck.delete(projectId))
        .catch((error: unknown) => this.#failed(projectId, error))
        .finally(() => this.#passing.delete(projectId));
    }
  }

  passOver(projectId: string): Promise<void> {
    return this.#work(projectId, passOver);
  }

  /** What passes by itself is told nobody; what stays is told once. */
  #failed(projectId: string, error: unknown): void {
    if (this.#isClosed) return;
    const reason = reasonOf(error);
    console.warn(`[batches] ${projectId}: ${reason}`);
    if (isTransientForgeFailure(error)) return;
    const before = this.#stuck.get(projectId);
    const looks = before?.reason === reason ? before.looks + 1 : 1;
    this.#stuck.set(projectId, { reason, looks });
    const { name = projectId } = this.#options.project(projectId) ?? {};
    const isUnreadable = error instanceof UnreadableBatches;
    if (looks !== (isUnreadable ? 1 : STUCK_LOOKS)) return;
    this.#options.tell(isUnreadable ? BATCH_WORDS.unreadable(name) : BATCH_WORDS.stuck(name, reason));
  }

  #declare(
    projectId: string,
    heldAt: string | undefined,
    change: (record: BatchRecord) => BatchRecord | string,
  ): Promise<string | undefined> {
    return this.#queues.run(projectId, () => {
      const record = this.record(projectId);
      const { hold } = record.open ?? {};
      if (!hold || (heldAt !== undefined && heldAt !== hold.head)) return BATCH_WORDS.ended;
      const next = change(record);
      if (typeof next === 'string') return next;
      this.#options.records.save(projectId, next);
      return undefined;
    });
  }

  #change(projectId: string, change: (record: BatchRecord) => BatchRecord): Promise<void> {
    return this.#queues.run(projectId, () => {
      const record = this.record(projectId);
      const next = change(record);
      if (next !== record) this.#options.records.save(projectId, next);
    });
  }

  #work<Result>(projectId: string, run: (work: ProjectBatches) => Promise<Result>): Promise<Result> {
    return this.#queues.run(projectId, (place) => {
      const project = this.#options.project(projectId);
      const forge = this.#options.forgeFor(projectId);
      if (!project || !forge) throw new Error('The project is on no code host that takes batches.');
      return run(new ProjectBatches(this.#options, project, forge, place));
    });
  }
}

/** Why a look failed, in a sentence of its own. Of git's words the last line says it. */
function reasonOf(error: unknown): string {
  const words = error instanceof FailedProgramError ? error.answer.stderr : undefined;
  const reason = words
    ?.trim()
    .split('\n')
    .at(-1)
    ?.replace(/^(?:fatal|error): /, '');
  return reason || errorWords(error);
}

/** Whether the batch has merged meanwhile; then that is recorded. */
async function hasMerged(work: ProjectBatches): Promise<boolean> {
  const { number } = work.open ?? {};
  const pull = number === undefined ? undefined : await work.forge.pull(number);
  if (!pull?.merged) return false;
  await recordMerged(work, pull.headSha);
  return true;
}

/** A fix may be approved and not yet in line. */
function takeApprovedFixes(work: ProjectBatches): void {
  const { tasks } = work.options;
  for (const task of work.record.fixes ?? []) {
    const change = tasks.approvedChange(task);
    if (change && tasks.approval(task, change.head)) work.save(enqueue(work.record, change));
  }
}

function sendBack(
  work: ProjectBatches,
  changes: readonly { readonly taskId: string; readonly reason: string }[],
  awaits: string | undefined,
): void {
  const { record, options, named } = work;
  const { members = [], number, hold } = record.open ?? {};
  const sent = changes.flatMap(({ taskId, reason }) => {
    const member = members.find((one) => one.taskId === taskId);
    if (!member || !hold) return [];
    const { checks: failed, notRun } = hold;
    const back: BatchSendBack = {
      ...{ taskId, head: member.head, reason, at: options.now(), failed },
      ...(number !== undefined && { number }),
      ...(notRun && { notRun }),
    };
    return [{ member, back }];
  });
  work.save(
    sentBack(
      record,
      sent.map(({ back }) => back),
      awaits,
    ),
  );
  for (const { member, back } of sent) {
    const earlier = record.sentBack?.filter(({ taskId }) => taskId === member.taskId) ?? [];
    options.tasks.sentBack(member, back, earlier, named.label);
  }
}
