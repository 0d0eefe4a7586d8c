import {
  type CheckReading,
  type ChecksOverall,
  isOpenCheck,
  isRedCheck,
} from '../../../shared/records/changeChecks.ts';
import { LoopTurns } from '../../common/loopTurns.ts';
import { allowanceResetOf, ForgeError, isTransientForgeFailure } from '../../forge/failures.ts';
import type { Forge, ForgeChange, ForgeCheck, ForgeChecks, ForgePull } from '../../forge/forge.ts';
import type { CheckRun, Checks, LocatedChange } from '../settlingCore.ts';
import { signInWords } from '../signInWords.ts';
import { pushedChange } from '../story/publishStory.ts';
import { CheckChangeTool } from './checkChangeTool.ts';
import { type CheckedChange, changeWords, readingOf, type TakenReading } from './checkReadings.ts';
import { type CheckReader, CheckRecord, type ReadingAim } from './checkRecord.ts';
import type { ChecksHost } from './checksHost.ts';
import { armWatch, runningCheck, type WatchedReading } from './checkWatch.ts';
import { mergedWords, noChangeWords, readingWords, uncheckedWords } from './checkWords.ts';
import { RerunRecords } from './rerunRecords.ts';
import { RunWatcher } from './runWatcher.ts';

/** How often the default branch's own checks are read beside failed ones. */
const MAIN_CHECKS_MS = 5 * 60_000;

interface OwnReading {
  readonly change: CheckedChange;
  readonly reading: TakenReading;
  /** Absent where the task's change moved on while it was read. */
  readonly observation: { readonly id: string } | undefined;
}

/** Reads the checks of changes where they run, and keeps on each task's record what was read last. */
export class ChangeChecks implements Checks {
  readonly runs: RunWatcher;
  readonly reruns: RerunRecords;
  /** Each write of the watch has a turn of its own: it looks at many changes at once. */
  readonly turns = new LoopTurns();
  readonly #host: ChecksHost;
  readonly #record: CheckRecord;
  readonly #tool: CheckChangeTool;

  constructor(host: ChecksHost) {
    this.#host = host;
    this.#record = new CheckRecord(host);
    this.runs = new RunWatcher(host);
    this.reruns = new RerunRecords(host);
    this.#tool = new CheckChangeTool(host, { checks: this, reruns: this.reruns });
  }

  async readAt(
    taskId: string,
    change: CheckedChange,
    forge: Forge,
  ): Promise<CheckReading & { readonly overall: ChecksOverall }> {
    return (await this.#take(taskId, change, forge, 'host')).reading;
  }

  async checkOverall(taskId: string): Promise<ChecksOverall | 'merged' | undefined> {
    const located = this.#host.changes.locate(taskId);
    if (typeof located === 'string') return undefined;
    const read = await this.#readOwn(located, 'host');
    return read === 'merged' ? read : read?.reading.overall;
  }

  reading(taskId: string): ReturnType<Checks['reading']> {
    const { ci, ciAt } = this.#host.tasks.get(taskId)?.delivery ?? {};
    return ci && { overall: ci, at: ciAt };
  }

  declaredAbsent(taskId: string, head: string): boolean {
    const { tasks, repoOf } = this.#host;
    const task = tasks.get(taskId);
    const isNoneInProject = task !== undefined && repoOf(task)?.noChecks !== undefined;
    return isNoneInProject || this.#isDeclaredAt(taskId, head);
  }

  async run(taskId: string): Promise<CheckRun> {
    const located = this.#host.changes.locate(taskId);
    if (typeof located === 'string')
      return { recorded: false, text: uncheckedWords(this.#host, taskId, located) };
    try {
      return await this.#runAt(located);
    } catch (error) {
      if (!(error instanceof ForgeError)) throw error;
      const text = error.failure === 'sign-in' ? signInWords(located.forge) : unreadWords(error);
      return { recorded: false, text };
    }
  }

  async readWatched(taskId: string): Promise<WatchedReading> {
    const located = this.#host.changes.locate(taskId);
    if (typeof located === 'string') return { kind: 'gone' };
    try {
      const read = await this.#readOwn(located, 'watch');
      if (read === undefined || read === 'merged') return { kind: 'gone' };
      return watchedReading(read, changeWords(located.forge, read.change));
    } catch (error) {
      if (!(error instanceof ForgeError)) throw error;
      return {
        kind: 'failed',
        transient: isTransientForgeFailure(error),
        problem: error.message,
        resetAt: allowanceResetOf(error),
        ...(error.failure === 'sign-in' && { signIn: true }),
      };
    }
  }

  checkForCrew(...asked: Parameters<CheckChangeTool['checkForCrew']>): Promise<string> {
    return this.#tool.checkForCrew(...asked);
  }

  watchRun(taskId: string, runId: number): string {
    return this.runs.watchRun(taskId, runId);
  }

  rerunAccepted(taskId: string, path: string): number | undefined {
    return this.reruns.accepted(taskId, path);
  }

  async #runAt(located: LocatedChange): Promise<CheckRun> {
    const { task, forge } = located;
    const read = await this.#readOwn(located, 'crewmate');
    if (read === undefined) return { recorded: false, text: noChangeWords(located) };
    if (read === 'merged') {
      this.#record.write(task.id, { ciWatch: undefined });
      return { recorded: true, text: mergedWords(located, this.#host.tasks.get(task.id)?.delivery) };
    }
    const { change, reading } = read;
    const { branch, headSha, url } = change;
    const isWatched = read.observation !== undefined && this.#watch(task.id, reading);
    const { delivery } = this.#host.tasks.get(task.id) ?? {};
    const text = readingWords(change, reading, {
      name: changeWords(forge, change),
      place: forge.place,
      isOthers: delivery?.checkTarget !== undefined,
      isWatched,
      mainChecks: delivery?.mainChecks,
      noneInProject: located.repo.noChecks !== undefined,
      repairs: delivery?.ciRepair?.repairs,
      now: this.#host.now(),
    });
    return { recorded: true, checked: { branch, headSha, url }, text };
  }

  /** Watches for a crewmate what will end by itself, and ends the watch on what it has seen end. */
  #watch(taskId: string, reading: TakenReading): boolean {
    const { tasks, now } = this.#host;
    const { ciWatch } = tasks.get(taskId)?.delivery ?? {};
    const pending = reading.items.filter(isOpenCheck);
    const noneStarted = reading.items.length === 0;
    const runs = reading.overall === 'pending' && (noneStarted || runningCheck({ pending }));
    const next = runs ? armWatch(ciWatch, reading.headSha, now()) : undefined;
    if (next !== ciWatch) this.#record.write(taskId, { ciWatch: next });
    return runs;
  }

  /** The checks of the change that the task has open; nothing where it has none. */
  async #readOwn(located: LocatedChange, reader: CheckReader): Promise<OwnReading | 'merged' | undefined> {
    const { task, forge } = located;
    const { delivery } = this.#host.tasks.get(task.id) ?? {};
    const selected = delivery?.checkTarget?.prNumber;
    if (selected !== undefined) {
      const pull = await forge.pull(selected);
      if (pull.state === 'open') return this.#take(task.id, changeOf(pull), forge, reader);
      // What was reviewed is over, so the task's own change counts again.
      this.#record.write(task.id, { checkTarget: undefined });
    }
    const change = await openChange(located);
    if (change !== undefined) {
      this.#recordChange(located, change);
      return this.#take(task.id, change, forge, reader);
    }
    const number = delivery?.prNumber;
    if (number === undefined || !(await forge.pull(number)).merged) return undefined;
    this.#record.keepMerged(task.id, forge.label({ number }));
    return 'merged';
  }

  async #take(taskId: string, change: CheckedChange, forge: Forge, reader: CheckReader): Promise<OwnReading> {
    const aim: ReadingAim = this.#record.aimOf(taskId);
    const read = withBatch(await forge.checks(change), this.#failedInBatch(taskId, change));
    const { headSha } = change;
    const isNone = this.declaredAbsent(taskId, headSha);
    const reading = readingOf(change, read, { declared: this.#isDeclaredAt(taskId, headSha), isNone });
    if (reader === 'watch') await this.turns.next();
    const observation = this.#record.keep(taskId, reading, reader, aim);
    if (observation && reading.overall === 'red' && reader !== 'host') {
      await this.#readMain(taskId, headSha, forge);
    }
    return { change, reading, observation };
  }

  /** The failed checks of the change's batch where no other is in it: its crewmate answers for them as for its own. */
  #failedInBatch(taskId: string, { number, headSha }: CheckedChange): readonly ForgeCheck[] {
    const { batches, repoOf, tasks } = this.#host;
    const task = tasks.get(taskId);
    const repo = task && repoOf(task);
    // A change in a batch is a pushed branch.
    const place = repo && number === undefined ? batches.standing(repo.id, taskId, headSha) : undefined;
    if (place?.state !== 'in-batch' || !place.alone || place.hold?.reason !== 'checks') return [];
    const { hold, url: link } = place;
    return hold.checks.map((name) => ({ name, state: 'failure', ...(link !== undefined && { link }) }));
  }

  /** Whether the crewmate said of this very version that it has no checks. */
  #isDeclaredAt(taskId: string, head: string): boolean {
    const { checks } = this.#host.tasks.get(taskId)?.delivery ?? {};
    return checks?.headSha === head && checks.absenceDeclared === true;
  }

  /** Whether the default branch fails the same checks is worth knowing, and no reason for the reading to fail. */
  async #readMain(taskId: string, beside: string, forge: Forge): Promise<void> {
    const { tasks, now } = this.#host;
    const known = tasks.get(taskId)?.delivery?.mainChecks;
    if (!forge.branchChecks || (known?.beside === beside && now() - known.at < MAIN_CHECKS_MS)) return;
    try {
      const { sha, checks } = await forge.branchChecks();
      const items = checks.items.map(({ name, state }) => ({ name, state }));
      this.#record.write(taskId, { mainChecks: { sha, items, at: now(), beside } });
    } catch (error) {
      if (!(error instanceof ForgeError)) throw error;
    }
  }

  /** Tells once of the change that the task's branch got. */
  #recordChange({ task, forge }: LocatedChange, change: CheckedChange): void {
    const { delivery } = this.#host.tasks.get(task.id) ?? {};
    const { number: prNumber, url } = change;
    const changeLabel = forge.label(change);
    const prUrl = url ?? undefined;
    const isKnown =
      prNumber === undefined ? delivery?.changeLabel !== undefined : delivery?.prNumber === prNumber;
    if (isKnown && delivery?.changeLabel === changeLabel && delivery.prUrl === prUrl) return;
    const facts = { prNumber, prUrl, changeLabel };
    const text =
      prNumber === undefined ? `Pushed the branch ${changeLabel}.` : `Opened pull request ${changeLabel}.`;
    const event = { kind: 'pr_opened', actor: 'crewmate', text, data: facts } as const;
    if (isKnown) return void this.#host.tasks.delivery.recordChangeEvidence(task.id, facts);
    // What an earlier pull request of the task came to says nothing of this one.
    const fresh = { ...facts, landedMode: undefined, mergedAt: undefined };
    this.#host.tasks.delivery.recordChangeEvidence(task.id, fresh, event);
  }
}

/** Where changes go in together, each is a pushed branch, read by its commit. */
async function openChange({ forge, branch, delivery }: LocatedChange): Promise<CheckedChange | undefined> {
  if (branch === '') return undefined;
  const change = await forge.changeFor(branch);
  if (change !== null || delivery !== 'queue-pr') return change ?? undefined;
  return (await pushedChange(forge, branch)) ?? undefined;
}

/** A check that passed on the change alone and failed in its batch counts as failed. */
function withBatch(read: ForgeChecks, failed: readonly ForgeCheck[]): ForgeChecks {
  const others = read.items.filter(({ name }) => !failed.some((check) => check.name === name));
  return { ...read, items: [...others, ...failed] };
}

function changeOf({
  branch,
  headSha,
  number,
}: ForgePull): Pick<ForgeChange, 'branch' | 'headSha' | 'number' | 'url'> {
  return { branch, headSha, number, url: null };
}

function watchedReading({ reading, observation }: OwnReading, change: string): WatchedReading {
  const { headSha: head, items, complete, problem, overall } = reading;
  const observationId = observation?.id;
  const open = items.filter(isOpenCheck);
  // What the host doesn't list can't be waited for.
  if (!complete && problem && open.length === 0 && overall === 'pending') {
    return { kind: 'failed', transient: false, problem, observationId };
  }
  if (overall === 'pending') {
    const noneStarted = items.length === 0;
    return { kind: 'pending', observationId, head, change, pending: open, noneStarted };
  }
  // Others may still run beside one that has failed: the crewmate can begin with that one.
  return { kind: 'finished', observationId, head, change, checks: items, passed: !items.some(isRedCheck) };
}

function unreadWords({ message }: ForgeError): string {
  return `The checks could not be read: ${message.replace(/\.$/, '')}. Nothing was recorded. Try again, and report it as a blocker if it stays so.`;
}
