import { errorWords } from '../../../shared/common/errorWords.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import { openPullLabel } from '../../../shared/records/taskDelivery.ts';
import type { FailedTurn } from '../../accounts/failedTurn.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import { StoppedBeforeStartError, TurnCutError } from '../../session/contract.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { STUCK_REFUSAL_LIMIT } from '../../storage/inbox/retryLadder.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { CUT_TURN_WORDS, outageFailedOnce, outageFailedWake, recoveredWake } from '../../wakes/turns.ts';
import type { TypedWake } from '../../wakes/wake.ts';
import { BRIEF_REF, type CrewReports, type CrewTurn, type TaskRuntime } from '../crewCore.ts';
import type { CrewSignIns } from '../standing/signIns.ts';
import { keepConversation } from './turnsRecord.ts';

type Failure = FailedTurn & { readonly contextOverflow?: true | undefined };

export interface CrewTurnEndsHost {
  readonly inbox: Pick<
    InboxStore,
    | 'ack'
    | 'cutShort'
    | 'enqueue'
    | 'get'
    | 'release'
    | 'releaseAfterProviderFailure'
    | 'reparkUndelivered'
    | 'outage'
    | 'endOutage'
    | 'woken'
  >;
  readonly tasks: Pick<TaskService, 'atomic' | 'close' | 'get' | 'graph' | 'turns'>;
  readonly reports: Pick<CrewReports, 'turnEnded' | 'turnFailed'>;
  /** Keeps on the account what the failure says of it; answers until when the task waits for it, where that is known. */
  readonly noteFailure: (
    task: TaskRecord,
    accountId: string | undefined,
    failure: FailedTurn,
  ) => number | undefined;
  /** A conversation that no longer fits its model is left for a fresh one. */
  readonly renew: (runtime: TaskRuntime) => Promise<void>;
  readonly closeOutCards: (taskId: string) => void;
  readonly notify: (wake: TypedWake, taskId: string) => void;
  readonly isClosing: () => boolean;
  /** A cut-off of the account is told by itself, with all that it holds. */
  readonly isCutOff: (accountId: string) => boolean;
  readonly signIns: Pick<CrewSignIns, 'refused'>;
}

/**
 * Decides what a turn's end means: for the rows that it carried, for the steerwright and for the task. What belongs
 * together is one write, so that a crash loses no report and repeats no turn that was read.
 */
export class CrewTurnEnds {
  readonly #host: CrewTurnEndsHost;

  constructor(host: CrewTurnEndsHost) {
    this.#host = host;
  }

  /**
   * Called while the turn is still the live record's, and again for one whose end the record could not take: then it throws.
   */
  ended(runtime: TaskRuntime, turn: CrewTurn, rejection: unknown): void {
    const { tasks, isClosing, closeOutCards } = this.#host;
    // A quit leaves the rows in flight: the next start serves them again, and says so.
    if (isClosing()) return;
    const task = tasks.get(runtime.taskId);
    turn.unread ??= unreadRows(runtime, turn);
    if (task === undefined || isClosedTask(task)) return;
    if (!turn.kept) this.#settle(task, runtime, turn, rejection);
    turn.kept = true;
    closeOutCards(task.id);
  }

  #settle(task: TaskRecord, runtime: TaskRuntime, turn: CrewTurn, rejection: unknown): void {
    const { unread = [] } = turn;
    if (turn.interrupted || rejection instanceof StoppedBeforeStartError) {
      this.#stopped(runtime, turn, unread);
    } else if (rejection instanceof TurnCutError) {
      this.#cut(runtime, turn);
    } else if (rejection !== undefined) {
      this.#brokeOff(task, runtime, turn, rejection);
    } else if (turn.failure) {
      this.#failed(task, runtime, turn, turn.failure);
    } else {
      this.#finished(task, runtime, turn, unread);
    }
  }

  /** The conversation could not be opened now: the rows wait as after a failure of the provider. */
  notOpened(taskId: string, rows: readonly number[], error: unknown): void {
    const { tasks, isClosing } = this.#host;
    const task = isClosing() ? undefined : tasks.get(taskId);
    if (task?.status !== 'active') return;
    this.#backOff(task, task.assignee ?? `the crewmate on ${task.key}`, rows, { error: errorWords(error) });
  }

  /** The words go back as after a restart of this home: what the turn did with them is unknown. */
  #cut(runtime: TaskRuntime, turn: CrewTurn): void {
    const { inbox, tasks } = this.#host;
    tasks.atomic(() => {
      inbox.cutShort([...turn.rows]);
      // It would stand still for ever where it had gone on by itself.
      if (turn.rows.size === 0) inbox.enqueue(runtime.taskId, CUT_TURN_WORDS, undefined, 'agent');
      this.#rests(runtime);
    });
  }

  #finished(task: TaskRecord, runtime: TaskRuntime, turn: CrewTurn, unread: readonly number[]): void {
    const { inbox, reports, notify } = this.#host;
    const { failures, since } = inbox.outage(task.id);
    const isToldOf = since !== null && inbox.woken(task.id, outageFailedOnce(since));
    reports.turnEnded(task.id, turn.closingText, () => {
      inbox.ack([...turn.rows].filter((row) => !unread.includes(row)));
      inbox.reparkUndelivered(unread);
      inbox.endOutage(task.id);
      this.#rests(runtime);
    });
    if (isToldOf) notify(recoveredWake(crewmateOf(task, runtime.label), failures), task.id);
  }

  /**
   * What the model has read stays read, and what the crewmate reported goes where it belongs; the rest waits for whoever
   * speaks to the crewmate next.
   */
  #stopped(runtime: TaskRuntime, turn: CrewTurn, unread: readonly number[]): void {
    const { inbox, reports } = this.#host;
    // One that had just finished has said so.
    const closingText = turn.stoppedSafely && turn.closingText;
    reports.turnEnded(runtime.taskId, closingText, () => {
      const left = turn.answering ? unread : [...turn.rows];
      inbox.ack([...turn.rows].filter((row) => !left.includes(row)));
      inbox.reparkUndelivered(left);
      this.#rests(runtime);
    });
  }

  #failed(task: TaskRecord, runtime: TaskRuntime, turn: CrewTurn, failure: Failure): void {
    const { inbox, tasks, renew } = this.#host;
    if (failure.contextOverflow && !runtime.fresh) {
      tasks.atomic(() => {
        inbox.reparkUndelivered([...turn.rows]);
        this.#rests(runtime);
      });
      void renew(runtime);
      return;
    }
    this.#backOff(task, runtime.label, [...turn.rows], failure, runtime);
  }

  /** The session gave the turn up, such as a client that exited. Work whose parts are open can't end by that, and goes on. */
  #brokeOff(task: TaskRecord, runtime: TaskRuntime, turn: CrewTurn, rejection: unknown): void {
    const { inbox, tasks, notify } = this.#host;
    const rows = [...turn.rows];
    const error = redactSecretWords(errorWords(rejection));
    const isHeldOpen = turn.answering && tasks.graph.partsRefusal(task) !== undefined;
    if (turn.answering && !isHeldOpen) {
      // Whatever of the crewmate is left ends behind the record's close.
      const { id, title } = task;
      tasks.atomic(() => {
        tasks.close(id, { status: 'dropped', reason: 'failed', actor: 'host', error });
        const pull = openPullLabel(task.delivery);
        const facts = { kind: 'task-failed', task: { id, title }, error, ...(pull && { pull }) } as const;
        notify({ facts }, id);
      });
    } else if (isHeldOpen || rows.some((row) => inbox.get(row)?.ref === BRIEF_REF)) {
      // Set aside, the brief would leave a crewmate without a task.
      this.#backOff(task, runtime.label, rows, { error }, runtime);
    } else {
      tasks.atomic(() => {
        inbox.release(rows);
        this.#rests(runtime);
      });
    }
  }

  #backOff(
    task: TaskRecord,
    crewmate: string,
    rows: readonly number[],
    failure: Failure,
    runtime?: TaskRuntime,
  ): void {
    const { inbox, tasks, reports, notify, noteFailure } = this.#host;
    const error = redactSecretWords(failure.error);
    // A conversation that has just begun can't be any shorter.
    const tooLong = failure.contextOverflow;
    const about = crewmateOf(task, crewmate);
    const accountId = runtime?.accountId ?? task.accountId ?? undefined;
    const notBefore = noteFailure(task, accountId, failure);
    const isCutOff = accountId !== undefined && this.#host.isCutOff(accountId);
    tasks.atomic(() => {
      const { refusals } = inbox.releaseAfterProviderFailure(rows, {
        notBefore,
        refusal: tooLong ? error : refusalIn(error),
        isLasting: tooLong,
      });
      const report = reports.turnFailed(task.id, error);
      if (runtime) this.#rests(runtime);
      const { since } = inbox.outage(task.id);
      if ((!isCutOff && !tooLong) || report !== undefined) {
        const once = since === null ? {} : { once: outageFailedOnce(since) };
        notify({ ...outageFailedWake(about, error, report), ...once }, task.id);
      }
      if (refusals === STUCK_REFUSAL_LIMIT) {
        const { id, title } = task;
        const facts = {
          kind: 'lane-stuck',
          task: { id, title },
          crewmate,
          refusal: error,
          refusals,
          ...(tooLong && { tooLong }),
        } as const;
        notify({ facts }, task.id);
      }
    });
    if (isCutOff) this.#host.signIns.refused(task, accountId);
  }

  #rests(runtime: TaskRuntime): void {
    const { tasks } = this.#host;
    const { heardTo } = runtime.turn ?? {};
    if (heardTo !== undefined) runtime.session.elsewhere?.keep(heardTo);
    keepConversation(tasks, runtime);
    tasks.turns.markIdle(runtime.taskId);
  }
}

/** The rows of the steers that no turn took in. The session gives back their texts, in order. */
function unreadRows({ session, unread }: TaskRuntime, { rows }: CrewTurn): readonly number[] {
  const handed = unread.filter(({ row }) => rows.has(row));
  for (const steer of handed) unread.splice(unread.indexOf(steer), 1);
  return session.takeUndeliveredSteers().flatMap((text) => {
    const at = handed.findIndex((steer) => steer.text === text);
    return handed.splice(at, at < 0 ? 0 : 1).map(({ row }) => row);
  });
}

/** The words in which the provider refused the request itself, without the id that it gave the request. */
export function refusalIn(error: string): string | undefined {
  const status = /\b4\d\d\b/.exec(error.slice(0, 80))?.[0];
  if (status === undefined || PASSING.has(status)) return undefined;
  return error.replace(/\breq(?:uest)?[-_ ]?(?:id)?["']?\s*[:=]?\s*["']?[\w-]{6,}["']?/gi, 'request');
}

/** Statuses of a sign-in, of an allowance and of a busy server: the same request may pass later. */
const PASSING: ReadonlySet<string> = new Set(['401', '402', '403', '408', '409', '429']);

function crewmateOf({ id, title }: TaskRecord, crewmate: string) {
  return { id, title, crewmate };
}
