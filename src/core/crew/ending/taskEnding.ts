import type { ZwEvent } from '../../../shared/records/event.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import type { CardService } from '../../cards/cardService.ts';
import type { PassSteps } from '../../clock/passSteps.ts';
import { settledWithin } from '../../common/settledWithin.ts';
import { singleFlight } from '../../common/singleFlight.ts';
import type { JobManager } from '../../jobs/jobManager.ts';
import type { ClosedCopies } from '../../tasks/closedCopies.ts';
import { closedTasks } from '../../tasks/closedTasks.ts';
import type { TaskClose } from '../../tasks/closes.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { SettlingForCrew, TaskEnding } from '../crewCore.ts';
import { attempt } from '../starting/attempt.ts';
import type { CrewSessions } from '../turns/sessions.ts';
import type { LeftRunning } from './leftRunning.ts';

export interface CrewEndingHost {
  readonly tasks: Pick<TaskService, 'atomic' | 'get' | 'close' | 'onChange'>;
  readonly jobs: Pick<JobManager, 'killForOwner'>;
  /** Closes the way from the task's shell into the app. */
  readonly commands: { readonly withdraw: (taskId: string) => void };
  readonly sessions: Pick<CrewSessions, 'letGo'>;
  /** Settles once a turn that is being prepared has begun, or has come to nothing. */
  readonly begun: (taskId: string) => Promise<void>;
  readonly cards: Pick<CardService, 'closeOut' | 'releaseNotes' | 'retireTaskCards'>;
  readonly leftRunning: Pick<LeftRunning, 'sweep' | 'sweepTakenOver'>;
  readonly closedCopies: Pick<ClosedCopies, 'remove'>;
  readonly broadcast: (event: ZwEvent) => void;
  /** Ends the building of panels, where the task was on those. */
  readonly panelsLeft?: ((taskId: string) => Promise<void>) | undefined;
  /** Ends the task's browser, and the program that serves its page. */
  readonly browserLeft: (taskId: string) => Promise<void>;
  readonly settling: () => Pick<SettlingForCrew, 'endApprovals' | 'placeOutcome'>;
  /** Whatever waited on the task may go on. */
  readonly sweepGates: () => void;
  /** Times the steps of a close, so that one that holds the others up can be named. */
  readonly steps: Pick<PassSteps, 'run'>;
}

/** So long a close waits for what its task left behind. A command that stops something may hang for longer. */
const CLEARED_WITHIN_MS = 5_000;

/**
 * Ends what works for a task once its record is closed, by whomever: a cancel, a failure, an answer that the captain
 * accepted, or the drop of the task that it is a part of. The record's close comes first and takes the lane with it, in
 * one write; the working copy goes last, when nothing can write in it any more.
 */
export class CrewEnding implements TaskEnding {
  readonly #host: CrewEndingHost;
  #isClosing = false;
  readonly #left = singleFlight((taskId: string) => this.#leave(taskId));

  constructor(host: CrewEndingHost) {
    this.#host = host;
  }

  async end(taskId: string, close: TaskClose, alongside: () => void = () => {}): Promise<boolean> {
    const { tasks } = this.#host;
    const write = () => {
      if (!tasks.close(taskId, close)) return false;
      alongside();
      return true;
    };
    const isClosed = this.#step('close-record', () => tasks.atomic(write));
    if (!isClosed) return false;
    const { cleared } = await this.#left(taskId);
    await settledWithin(cleared, CLEARED_WITHIN_MS);
    return true;
  }

  /** From now on every close of started work ends its crewmate, and what asks about other work goes with it. */
  watch(): () => void {
    const { tasks, cards } = this.#host;
    const stop = tasks.onChange((change) => {
      for (const taskId of closedTasks(change)) {
        const task = tasks.get(taskId);
        if (task?.kind !== 'work' || !isClosedTask(task)) continue;
        if (task.startedAt !== null) {
          const cleared = this.#left(taskId).then((left) => left.cleared);
          cleared.catch((error: unknown) => {
            // What the end of the app cuts is finished by the next start.
            if (!this.#isClosing) console.error(`[crew] The end of task ${taskId} broke off:`, error);
          });
        } else {
          attempt(`the end of task ${taskId}'s cards`, () => cards.retireTaskCards(taskId, 'obsolete'));
          void this.#host.leftRunning.sweepTakenOver(taskId);
        }
      }
    });
    return () => {
      stop();
      this.#isClosing = true;
    };
  }

  /** Answers once nothing of its crewmate works any more; what that left behind is cleared away after it. */
  async #leave(taskId: string): Promise<{ readonly cleared: Promise<void> }> {
    const { tasks, jobs, commands, sessions, begun, broadcast } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined) return { cleared: Promise.resolve() };
    const gone = this.#step('close-stop', () => {
      jobs.killForOwner(taskId);
      commands.withdraw(taskId);
      return sessions.letGo(taskId);
    });
    // What runs for the task ends also where the record can't take this now.
    this.#step('close-approvals', () => {
      attempt(`the end of task ${taskId}'s approvals`, () => this.#host.settling().endApprovals(task));
    });
    this.#step('close-cards', () => {
      attempt(`the end of task ${taskId}'s cards`, () => this.#endCards(task));
    });
    const status = task.closedReason === 'cancelled' ? 'cancelled' : (task.closedReason ?? task.status);
    this.#step('close-broadcast', () => {
      broadcast({ type: 'task_finished', taskId, status, title: task.title });
    });
    await gone;
    // What was being prepared may have opened a conversation meanwhile, or still installs packages.
    await begun(taskId);
    await sessions.letGo(taskId);
    await this.#host.browserLeft(taskId);
    return { cleared: this.#clear(taskId) };
  }

  async #clear(taskId: string): Promise<void> {
    const { leftRunning, closedCopies, sweepGates } = this.#host;
    await leftRunning.sweep(taskId);
    await this.#host.panelsLeft?.(taskId);
    await this.#step('close-worktree', () => closedCopies.remove(taskId));
    // The next start looks at what waits, and the record may be closed by now.
    if (!this.#isClosing) this.#step('close-gates', sweepGates);
  }

  #endCards(task: TaskRecord): void {
    const { cards } = this.#host;
    const isDone = task.status === 'done';
    cards.retireTaskCards(task.id, task.closedReason ?? task.status, { keepNotes: isDone });
    this.#host.settling().placeOutcome(task);
    if (!isDone) return;
    cards.releaseNotes(task.id);
    // The turn that wrote what else stays has no end any more that would show it.
    cards.closeOut({ actor: 'crewmate', taskId: task.id });
  }

  #step<Result>(name: string, run: () => Result): Result {
    return this.#host.steps.run(name, run);
  }
}
