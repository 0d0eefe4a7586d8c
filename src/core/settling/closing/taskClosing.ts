import { AsyncLocalStorage } from 'node:async_hooks';
import type { TaskClose } from '../../tasks/closes.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { Closings } from '../settlingCore.ts';

type Host = Pick<SettleServiceHost, 'crew'>;

/** Closes settled tasks. What a close ends, and in which order, is the crew's one end of tasks. */
export class TaskClosing implements Closings {
  readonly #host: Host;
  /** What the steerwright says of the task that its settle is about; another settle meanwhile says nothing. */
  readonly #said = new AsyncLocalStorage<{ readonly taskId: string; readonly sentence: string }>();

  constructor(host: Host) {
    this.#host = host;
  }

  closeTask(taskId: string, close: TaskClose, alongside?: () => void): Promise<boolean> {
    const said = this.#said.getStore();
    const text = close.text ?? (said?.taskId === taskId ? said.sentence : undefined);
    const line = close.status === 'dropped' && { line: `Dropped: ${text}` };
    return this.#host.crew.ending.end(taskId, { ...close, ...(text && { text, ...line }) }, alongside);
  }

  withClosingSentence<Answer>(
    taskId: string,
    sentence: string | undefined,
    settle: () => Promise<Answer>,
  ): Promise<Answer> {
    return sentence === undefined ? settle() : this.#said.run({ taskId, sentence }, settle);
  }
}
