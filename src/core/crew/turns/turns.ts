import type { ZwEvent } from '../../../shared/records/event.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import type { ZwUsage } from '../../../shared/records/usage.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import { settledWithin } from '../../common/settledWithin.ts';
import type { BackgroundJobName, PromptPicture, SessionEvent } from '../../session/contract.ts';
import type { InboxRow } from '../../storage/inbox/inboxRow.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { INBOX_ATTEMPT_MAX } from '../../storage/inbox/retryLadder.ts';
import { copyPlaceOf } from '../../tasks/taskCopies.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { laneTurnText } from '../../wakes/renderWake.ts';
import type { WakeKind } from '../../wakes/wakeWords.ts';
import { factsOf } from '../../wakes/wakeWords.ts';
import type { InstallResult } from '../../workspace/workspace.ts';
import type { BackgroundJob } from '../backgroundWork.ts';
import {
  BRIEF_REF,
  type CrewConversations,
  type CrewHolds,
  type CrewTurn,
  type CrewTurnTaking,
  type TaskRuntime,
} from '../crewCore.ts';
import type { CrewTurnEnds } from './turnsEnd.ts';
import { keepConversation, servedBrief } from './turnsRecord.ts';

export interface CrewTurnsHost {
  readonly inbox: Pick<
    InboxStore,
    | 'enqueue'
    | 'pending'
    | 'deliverable'
    | 'allFor'
    | 'get'
    | 'markDelivered'
    | 'inFlight'
    | 'cutShort'
    | 'release'
    | 'releaseAfterProviderFailure'
    | 'transaction'
  >;
  readonly tasks: Pick<TaskService, 'get' | 'atomic' | 'turns' | 'starts' | 'note' | 'timeline'>;
  /** Whether the computer that the task runs on takes a turn now. */
  readonly reaches: (task: TaskRecord) => boolean;
  /** What the record knows of a turn since it began. */
  readonly gathered: (taskId: string, since: number) => Pick<CrewTurn, 'filed' | 'cards' | 'report'>;
  readonly sessions: Pick<CrewConversations, 'resumeTask'> & {
    readonly attach: (taskId: string) => Promise<TaskRuntime | undefined>;
    readonly letGo: (taskId: string) => Promise<void>;
    readonly isFree: (taskId: string) => boolean;
    readonly isAtRest: (taskId: string) => boolean;
    readonly isOpen: (runtime: TaskRuntime) => boolean;
  };
  readonly runtimeOf: (taskId: string) => TaskRuntime | undefined;
  readonly holds: CrewHolds;
  readonly ends: Pick<CrewTurnEnds, 'ended' | 'notOpened'>;
  /** A turn has begun. */
  readonly turnBegan: (taskId: string) => void;
  /** The end of a turn is on the record. */
  readonly turnEnded: (taskId: string) => void;
  /** Makes the task's working copy again where it is gone; answers whether it was, or throws why it can't be had. */
  readonly restoreCopy: (task: TaskRecord) => Promise<boolean>;
  readonly installDependencies: (cwd: string, task: TaskRecord) => Promise<InstallResult>;
  /** What the next turn must open with before anything else, such as a report that a failed turn had made. */
  readonly openingNote: (taskId: string) => string | undefined;
  /** Keeps on the timeline what the rows say, as far as that isn't there yet. */
  readonly recordSteers: (taskId: string, rows: readonly InboxRow[]) => void;
  readonly picturesOf: (rows: readonly InboxRow[]) => Promise<readonly PromptPicture[]>;
  readonly broadcast: (event: ZwEvent) => void;
  readonly recordUsage: (runtime: TaskRuntime, usage: ZwUsage) => void;
  readonly modelMoved: (runtime: TaskRuntime, event: Extract<SessionEvent, { type: 'model_served' }>) => void;
  readonly now: () => number;
}

const COPY_RESTORED =
  'Your working copy was gone, so the app made it again from your branch. What was not committed there is lost: look at what is there before you go on.';

const OWN_NEWS: ReadonlySet<string> = new Set<WakeKind>(['job-exit', 'job-lost', 'check-back-due']);

/** How long whoever steers waits for another computer to take the words. They reach it in any case. */
const HANDED_ELSEWHERE_MS = 10_000;

/** What a turn is handed. The order's id counts on another computer alone. */
interface HandedWords {
  readonly text: string;
  readonly pictures: readonly PromptPicture[];
  readonly orderId: string | undefined;
}

/** Serves each task's lane as its crewmate's turns, one after another, and follows each turn to its end. */
export class CrewTurns implements CrewTurnTaking {
  readonly #host: CrewTurnsHost;
  /** The tasks whose next turn is being prepared. */
  readonly #beginning = new Map<string, Promise<void>>();
  /** Words on their way into a running turn: its end waits for them, since only then it is known who has them. */
  readonly #handingOver = new Map<CrewTurn, Set<Promise<void>>>();

  /** The turns that have ended and whose ends are not on the record, each with what writes that. */
  readonly #unkept = new Map<CrewTurn, () => void>();

  constructor(host: CrewTurnsHost) {
    this.#host = host;
  }

  mayServe(taskId: string): boolean {
    const { tasks, sessions, holds } = this.#host;
    // Once the app closes, the records may be closed as well.
    if (this.#beginning.has(taskId) || !sessions.isFree(taskId)) return false;
    const task = tasks.get(taskId);
    return (
      task?.status === 'active' &&
      // A script does its work, and no crewmate.
      !task.shape?.program &&
      this.#host.reaches(task) &&
      // Its work is being settled as the last turn left it.
      task.pendingSettle === null &&
      tasks.starts.startAttemptOf(taskId) === undefined &&
      holds.laneHold(taskId) === undefined
    );
  }

  async serveLane(taskId: string): Promise<void> {
    if (!this.mayServe(taskId) || this.#due(taskId).length === 0) return;
    const begun = this.#begin(taskId)
      .catch((error: unknown) => console.error(`[crew] Task ${taskId} waits for the next sweep:`, error))
      .finally(() => this.#beginning.delete(taskId));
    this.#beginning.set(taskId, begun);
    await begun;
  }

  /** Settles once a turn that is being prepared has begun, or has come to nothing. */
  async begun(taskId: string): Promise<void> {
    await this.#beginning.get(taskId);
  }

  /** Closes the conversation for as long as the work takes. False, and nothing is done, while a turn runs or begins. */
  async whileAside(taskId: string, work: () => Promise<void>): Promise<boolean> {
    const { sessions } = this.#host;
    if (this.#beginning.has(taskId) || !sessions.isAtRest(taskId)) return false;
    const done = sessions
      .letGo(taskId)
      .then(work)
      .finally(() => this.#beginning.delete(taskId));
    this.#beginning.set(
      taskId,
      done.catch(() => {}),
    );
    await done;
    // Whatever came meanwhile.
    void this.serveLane(taskId);
    return true;
  }

  /**
   * Goes on with the conversation that another computer holds for an earlier run of this home, and with the turn that it runs or has
   * ended meanwhile. What that run had handed over is sent again under the same ids, and counts once.
   */
  async takeUp(taskId: string): Promise<void> {
    await this.begun(taskId);
    const begun = this.#takeUp(taskId)
      .catch((error: unknown) => console.error(`[crew] The turn of task ${taskId} can't be taken up:`, error))
      .finally(() => this.#beginning.delete(taskId));
    this.#beginning.set(taskId, begun);
    await begun;
  }

  /** Hands a row's words into the running turn; answers false when there is none that takes any. */
  async handOver(row: InboxRow, taken: () => void): Promise<boolean> {
    const { inbox, tasks, picturesOf } = this.#host;
    const taskId = row.recipient;
    // A turn that is about to begin may have read the lane before these words lay there.
    if (this.#beginning.has(taskId)) await this.begun(taskId);
    const runtime = this.#host.runtimeOf(taskId);
    if (!runtime?.turn) return false;
    const pictures = await picturesOf([row]);
    const { turn } = runtime;
    const isTaken = inbox.get(row.id)?.deliveredAt !== undefined;
    if (isTaken || !turn || turn.ended || turn.interrupted || runtime.stopping) return isTaken;
    const task = tasks.get(taskId);
    // They wait on the lane, and not on a line that may stay broken for hours.
    if (task === undefined || !this.#host.reaches(task)) return false;
    const orderId = inbox.transaction(() => {
      inbox.markDelivered([row.id]);
      return runtime.session.elsewhere?.order('steer', [row.id]);
    });
    // What a nudge began moves on for a better reason now.
    tasks.turns.restartIdle(runtime.taskId, null);
    await this.#steer(runtime, turn, row, { pictures, orderId, taken });
    return true;
  }

  async #steer(
    runtime: TaskRuntime,
    turn: CrewTurn,
    row: InboxRow,
    { pictures, orderId, taken }: Omit<HandedWords, 'text'> & { readonly taken?: () => void },
  ): Promise<void> {
    const { inbox, now } = this.#host;
    const text = laneTurnText([row]);
    turn.rows.add(row.id);
    const unread = { text, since: now(), row: row.id };
    runtime.unread.push(unread);
    const handed = runtime.session.steer(text, pictures, orderId).then(taken, (error: unknown) => {
      console.error('[crew] The running turn took no further words:', error);
      turn.rows.delete(row.id);
      runtime.unread.splice(runtime.unread.indexOf(unread), 1);
      inbox.release([row.id]);
    });
    const others = this.#handingOver.get(turn) ?? new Set();
    this.#handingOver.set(turn, others.add(handed));
    void handed.then(() => others.delete(handed));
    // The line to another computer can break for hours behind the words.
    await (runtime.session.elsewhere ? settledWithin(handed, HANDED_ELSEWHERE_MS) : handed);
  }

  /** Hears everything that the conversation tells, in order. */
  hear(runtime: TaskRuntime, event: SessionEvent): void {
    const { broadcast, recordUsage, now } = this.#host;
    if (event.type === 'continuation_started' && (!runtime.turn || runtime.turn.ended)) {
      runtime.turn = { ...this.#newTurn([]), ownAccord: true };
      this.#host.tasks.turns.setActivity(runtime.taskId, 'running');
      this.#host.turnBegan(runtime.taskId);
    }
    const { turn } = runtime;
    if (turn) turn.lastEventAt = now();
    switch (event.type) {
      case 'assistant_delta':
      case 'thinking_delta':
      case 'tool_start':
        if (turn) turn.answering = true;
        broadcast(event);
        break;
      case 'tool_end':
      case 'turn_end':
        if (event.usage) recordUsage(runtime, event.usage);
        broadcast(event);
        break;
      case 'turn_failed':
        if (turn) turn.failure = event;
        // Providers quote what they were sent, a refused key included.
        broadcast({ ...event, error: redactSecretWords(event.error) });
        break;
      case 'request_started':
        if (turn) Object.assign(turn, { answering: true, askedAt: now() });
        break;
      case 'continuation_ended':
        if (turn && event.error) {
          const { error, cutOff } = event;
          turn.failure = { type: 'turn_failed', taskId: runtime.taskId, error, ...(cutOff && { cutOff }) };
        }
        break;
      case 'background_work_changed':
        if (event.count) runtime.clientJob = jobNow(runtime.clientJob, event.job, now());
        else delete runtime.clientJob;
        break;
      case 'model_served':
        if (event.fallback) this.#host.modelMoved(runtime, event);
        break;
      case 'turn_closed':
        if (turn && event.text) turn.closingText = event.text;
        // No prompt settles with it.
        if (turn?.ownAccord) void this.#end(runtime, turn);
        break;
    }
  }

  /** Ends a turn whose session no longer works on it and never said so. What no model has read is served again. */
  async endUnheard(runtime: TaskRuntime): Promise<void> {
    const { turn } = runtime;
    if (!turn || turn.ended) return;
    if (!turn.answering) turn.interrupted = true;
    await this.#end(runtime, turn);
  }

  /**
   * What the lane holds for the next turn: the brief first, and nothing without it while it is unread. Work that was put
   * aside goes on with what is said after that.
   */
  #due(taskId: string): readonly InboxRow[] {
    const { inbox, tasks, now } = this.#host;
    const due = inbox.pending(taskId, now(), INBOX_ATTEMPT_MAX);
    const aside = due.length === 0 ? undefined : tasks.get(taskId)?.backlogSince;
    if (aside && due.every((row) => row.createdAt <= aside || isOwnNews(row))) return [];
    const isBrief = ({ ref }: InboxRow) => ref === BRIEF_REF;
    if (due.length === 0 || (!due.some(isBrief) && inbox.allFor(taskId).some(isBrief))) return [];
    const ids = new Set(due.map(({ id }) => id));
    // Newer words never overtake those that only wait for another try, unless the provider refuses just these.
    const rows = inbox
      .deliverable(taskId, INBOX_ATTEMPT_MAX)
      .filter(({ id, attempts, refusals }) => ids.has(id) || (attempts === 0 && refusals === 0));
    return [...rows.filter(isBrief), ...rows.filter((row) => !isBrief(row))];
  }

  async #begin(taskId: string): Promise<void> {
    const { tasks, sessions, ends } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined) return;
    let runtime: TaskRuntime | undefined;
    try {
      await this.#restoreCopy(task);
      if (task.sessionFile === null) await this.#prepareCopy(task);
      const now = tasks.get(taskId);
      if (now === undefined || isClosedTask(now)) return;
      runtime = await sessions.resumeTask(taskId);
    } catch (error) {
      const ids = this.#due(taskId).map(({ id }) => id);
      ends.notOpened(taskId, ids, error);
      return;
    }
    if (runtime === undefined) return;
    // Whatever came while the turn was prepared is served with it.
    const rows = this.#due(taskId);
    const pictures = await this.#host.picturesOf(rows);
    const isFree = sessions.isOpen(runtime) && sessions.isFree(taskId);
    if (isFree && this.#host.holds.laneHold(taskId) === undefined) this.#run(runtime, rows, pictures);
  }

  /** A crewmate can delete what it works in. Its conversation would go on in a folder that isn't there. */
  async #restoreCopy(task: TaskRecord): Promise<void> {
    const { inbox, tasks, sessions, restoreCopy } = this.#host;
    if (!(await restoreCopy(task))) return;
    await sessions.letGo(task.id);
    if (isClosedTask(tasks.get(task.id) ?? task)) return;
    tasks.note(task.id, 'its working copy was gone, and was made again from its branch');
    inbox.enqueue(task.id, COPY_RESTORED, undefined, 'agent');
  }

  /** The project's packages are there before the crewmate looks for them. */
  async #prepareCopy(of: TaskRecord): Promise<void> {
    const { tasks, installDependencies } = this.#host;
    const { id } = of;
    const place = copyPlaceOf(of);
    if (place.at !== 'copy') return;
    const result = await installDependencies(place.folder, of);
    const task = tasks.get(id);
    if (task === undefined || isClosedTask(task) || result.outcome === 'skipped') return;
    const { outcome: install, ms } = result;
    const text =
      result.outcome === 'failed'
        ? `could not install the project's dependencies - ${result.error}; the crewmate can do it itself`
        : `the project's dependencies are installed (${Math.floor(ms / 1000)}s)`;
    tasks.note(id, text, { data: { install, ms } });
  }

  #run(runtime: TaskRuntime, rows: readonly InboxRow[], pictures: readonly PromptPicture[]): void {
    if (rows.length === 0) return;
    const { inbox, tasks, recordSteers, openingNote } = this.#host;
    const { taskId, session } = runtime;
    const brief = rows.find(({ ref }) => ref === BRIEF_REF);
    const text = [
      openingNote(taskId),
      runtime.fresh === 'renewed' || (runtime.fresh && !brief)
        ? freshWords(brief ? undefined : servedBrief(tasks, taskId))
        : undefined,
      laneTurnText(rows),
    ]
      .filter(Boolean)
      .join('\n\n');
    const turn = this.#newTurn(rows);
    // Whoever hears of the record's change finds the turn that it tells of.
    runtime.turn = turn;
    let orderId: string | undefined;
    try {
      tasks.atomic(() => {
        const ids = rows.map(({ id }) => id);
        inbox.markDelivered(ids);
        orderId = session.elsewhere?.order('prompt', ids);
        recordSteers(taskId, rows);
        const nudge = rows.every(
          (row) => row.origin !== 'captain' && factsOf(row, 'idle-nudge') !== undefined,
        );
        tasks.turns.setActivity(taskId, 'running', { nudge });
        keepConversation(tasks, runtime);
      });
    } catch (error) {
      delete runtime.turn;
      throw error;
    }
    this.#host.turnBegan(taskId);
    this.#prompt(runtime, turn, { text, pictures, orderId });
  }

  #prompt(runtime: TaskRuntime, turn: CrewTurn, { text, pictures, orderId }: HandedWords): void {
    runtime.session.prompt(text, pictures, orderId).then(
      () => this.#end(runtime, turn),
      (error: unknown) => this.#end(runtime, turn, error),
    );
  }

  async #takeUp(taskId: string): Promise<void> {
    const { inbox, tasks, sessions, picturesOf, gathered } = this.#host;
    const runtime = await sessions.attach(taskId);
    const orders = runtime?.session.elsewhere?.orders() ?? [];
    const rowsOf = (ids: readonly number[]) =>
      ids.flatMap((id) => {
        const row = inbox.get(id);
        return row?.deliveredAt === undefined ? [] : row;
      });
    const prompt = orders.find(({ kind, rows }) => kind === 'prompt' && rowsOf(rows).length > 0);
    const known = new Set(prompt ? orders.flatMap(({ rows }) => rows) : []);
    const lost = inbox.inFlight(taskId).filter(({ id }) => !known.has(id));
    // Nobody there ever heard of these.
    if (lost.length > 0) inbox.cutShort(lost.map(({ id }) => id));
    if (runtime === undefined || prompt === undefined) {
      tasks.turns.markIdle(taskId);
      return;
    }
    const rows = rowsOf(prompt.rows);
    const began = Math.min(...rows.map(({ deliveredAt = 0 }) => deliveredAt));
    const pictures = await picturesOf(rows);
    const turn = {
      ...this.#newTurn(rows),
      startedAt: began,
      ...gathered(taskId, began),
      takenUp: true as const,
    };
    runtime.turn = turn;
    tasks.turns.setActivity(taskId, 'running');
    this.#prompt(runtime, turn, { text: laneTurnText(rows), pictures, orderId: prompt.id });
    for (const { kind, id: orderId, rows: ids } of orders) {
      if (kind !== 'steer') continue;
      for (const row of rowsOf(ids)) {
        void this.#steer(runtime, turn, row, { pictures: await picturesOf([row]), orderId });
      }
    }
  }

  #newTurn(rows: readonly InboxRow[]): CrewTurn {
    const now = this.#host.now();
    return {
      startedAt: now,
      lastEventAt: now,
      rows: new Set(rows.map(({ id }) => id)),
      filed: new Set(),
      withdrawn: new Set(),
      cards: new Set(),
    };
  }

  async #end(runtime: TaskRuntime, turn: CrewTurn, rejection?: unknown): Promise<void> {
    if (turn.ended) return;
    turn.ended = true;
    const heard = runtime.session.elsewhere?.heard();
    if (heard) turn.heardTo = heard.through;
    await Promise.all(this.#handingOver.get(turn) ?? []);
    this.#handingOver.delete(turn);
    if (turn.answering) delete runtime.fresh;
    // A client that goes on by itself may be in its next turn already.
    const next = runtime.turn === turn ? undefined : runtime.turn;
    this.#unkept.set(turn, () => {
      runtime.turn = turn;
      try {
        this.#host.ends.ended(runtime, turn, rejection);
        delete runtime.turn;
      } finally {
        if (next) runtime.turn = next;
      }
      this.#host.turnEnded(runtime.taskId);
    });
    this.keepEnds();
    void this.serveLane(runtime.taskId);
  }

  /**
   * Writes down what the ends of turns mean. One that the record can't take now is tried again at the next call, and its
   * crewmate has no other turn before.
   */
  keepEnds(): void {
    for (const [turn, keep] of this.#unkept) {
      try {
        keep();
        this.#unkept.delete(turn);
      } catch (error) {
        console.error('[crew] The end of a turn can not be kept:', error);
      }
    }
  }
}

/** A runtime that names no job runs one and the same for as long as it runs any. */
function jobNow(
  before: BackgroundJob | undefined,
  named: BackgroundJobName | undefined,
  startedAt: number,
): BackgroundJob {
  const jobId = named?.id ?? 'client';
  if (before?.jobId === jobId) return before;
  return { jobId, startedAt, ...(named && { command: named.command }) };
}

/** What the crewmate's own work brings it, and nobody said to it. */
function isOwnNews({ facts }: InboxRow): boolean {
  return facts !== undefined && OWN_NEWS.has(facts.kind);
}

function freshWords(brief: string | undefined): string {
  const words =
    'Your earlier conversation on this task could not be carried on, so this is a new one. The work done so far is in your working copy and on the timeline of your task: look at both before you go on.';
  return brief === undefined ? words : `${words} This was your brief:\n\n${brief}`;
}
