import type { ZwEvent } from '../../shared/records/event.ts';
import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import type { CardService } from '../cards/cardService.ts';
import { singleFlight } from '../common/singleFlight.ts';
import type { JobManager } from '../jobs/jobManager.ts';
import type { ClosedCopies } from '../tasks/closedCopies.ts';
import { closedTasks } from '../tasks/closedTasks.ts';
import type { TaskClose } from '../tasks/closes.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { attempt } from './attempt.ts';
import type { TaskEnding } from './crewCore.ts';
import type { LeftRunning } from './leftRunning.ts';
import type { CrewSessions } from './sessions.ts';

export interface CrewEndingHost {
  readonly tasks: Pick<TaskService, 'atomic' | 'get' | 'close' | 'onChange'>;
  readonly jobs: Pick<JobManager, 'killForOwner'>;
  readonly sessions: Pick<CrewSessions, 'letGo'>;
  /** Settles once a turn that is being prepared has begun, or has come to nothing. */
  readonly begun: (taskId: string) => Promise<void>;
  readonly cards: Pick<CardService, 'closeOut' | 'releaseNotes' | 'retireTaskCards'>;
  readonly leftRunning: Pick<LeftRunning, 'sweep'>;
  readonly closedCopies: Pick<ClosedCopies, 'remove'>;
  readonly broadcast: (event: ZwEvent) => void;
  /** Whatever waited on the task may go on. */
  readonly sweepGates: () => void;
}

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
    const isClosed = tasks.atomic(() => {
      if (!tasks.close(taskId, close)) return false;
      alongside();
      return true;
    });
    if (isClosed) await this.#left(taskId);
    return isClosed;
  }

  /** From now on every close of started work ends its crewmate. */
  watch(): () => void {
    const { tasks } = this.#host;
    const stop = tasks.onChange((change) => {
      for (const taskId of closedTasks(change)) {
        const task = tasks.get(taskId);
        if (task && isClosedTask(task) && hadCrewmate(task)) void this.#left(taskId);
      }
    });
    return () => {
      stop();
      this.#isClosing = true;
    };
  }

  async #leave(taskId: string): Promise<void> {
    const { tasks, jobs, sessions, begun, cards, leftRunning, closedCopies, broadcast, sweepGates } =
      this.#host;
    const task = tasks.get(taskId);
    if (task === undefined) return;
    jobs.killForOwner(taskId);
    const gone = sessions.letGo(taskId);
    // What runs for the task ends also where the record can't take this now.
    attempt(`the end of task ${taskId}'s cards`, () => {
      cards.retireTaskCards(taskId, task.closedReason ?? task.status, { keepNotes: task.status === 'done' });
      if (task.status !== 'done') return;
      cards.releaseNotes(taskId);
      // The turn that wrote what else stays has no end any more that would show it.
      cards.closeOut({ actor: 'crewmate', taskId });
    });
    const status = task.closedReason === 'cancelled' ? 'cancelled' : (task.closedReason ?? task.status);
    broadcast({ type: 'task_finished', taskId, status, title: task.title });
    await gone;
    // What was being prepared may have opened a conversation meanwhile, or still installs packages.
    await begun(taskId);
    await sessions.letGo(taskId);
    await leftRunning.sweep(taskId);
    await closedCopies.remove(taskId);
    // The next start looks at what waits, and the record may be closed by now.
    if (!this.#isClosing) sweepGates();
  }
}

function hadCrewmate({ kind, startedAt }: TaskRecord): boolean {
  return kind === 'work' && startedAt !== null;
}
