import { isClosedTask, type PendingSettle } from '../../../shared/records/task.ts';
import type { Listeners } from '../../common/listeners.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { CrewConversations, TurnLease, TurnWait } from '../crewCore.ts';

export interface TurnLeaseHost {
  readonly tasks: Pick<TaskService, 'delivery' | 'get' | 'onChange'>;
  readonly sessions: Pick<CrewConversations, 'conversationBusy'> & { readonly isClosing: boolean };
  /** Settles once a turn that is being prepared has begun, or has come to nothing. */
  readonly begun: (taskId: string) => Promise<void>;
  readonly turnEnds: Pick<Listeners<[taskId: string]>, 'subscribe'>;
}

/** Has settles wait for the end of crewmates' turns. A wait that the app's end cuts is taken up by the next start. */
export class CrewTurnLease implements TurnLease {
  readonly #host: TurnLeaseHost;

  constructor(host: TurnLeaseHost) {
    this.#host = host;
  }

  async waitForTurnEnd(taskId: string, pending: PendingSettle): Promise<TurnWait> {
    const { tasks, sessions, begun } = this.#host;
    tasks.delivery.setPendingSettle(taskId, pending);
    await begun(taskId);
    for (;;) {
      const reason = this.#whyCancelled(taskId);
      if (reason !== undefined) return { ended: false, reason };
      // A quit ends turns as well, and nothing may be settled behind it.
      if (!sessions.isClosing && !sessions.conversationBusy(taskId)) return { ended: true };
      await this.#nextChange(taskId);
    }
  }

  #whyCancelled(taskId: string): string | undefined {
    const task = this.#host.tasks.get(taskId);
    if (task === undefined || isClosedTask(task)) return 'it was closed';
    // An edit by which the captain decides its merges takes the settle off the record.
    return task.pendingSettle === null ? 'its merges were left to the captain to decide' : undefined;
  }

  #nextChange(taskId: string): Promise<void> {
    const { tasks, turnEnds } = this.#host;
    return new Promise((resolve) => {
      const changed = () => {
        for (const stop of stops) stop();
        resolve();
      };
      const stops = [
        turnEnds.subscribe((ended) => ended === taskId && changed()),
        tasks.onChange(({ taskIds }) => taskIds.includes(taskId) && changed()),
      ];
    });
  }
}
