import type { ChannelReply } from '../../shared/axi/channel.ts';
import { settledWithin } from '../common/settledWithin.ts';
import type { ChannelCall } from './taskChannel.ts';

export interface OutlastingCommandsOptions<Answer extends object> {
  readonly serve: (call: ChannelCall) => Promise<Answer>;
  /** How long a command may take that no shell's time ends, and one that has outlasted its shell. */
  readonly limitMs: number;
  /** What is told of one that took longer: nobody can know what came of it. */
  readonly tooLong: (command: string) => string;
}

interface Outlasting<Answer> {
  readonly command: string;
  reply?: ChannelReply<Answer>;
}

/**
 * Serves commands that may take longer than their shell waits. Such a one goes on, and its answer is handed over once, to
 * the task's next command, which doesn't run for that.
 */
export class OutlastingCommands<Answer extends object> {
  readonly #options: OutlastingCommandsOptions<Answer>;
  readonly #outlasting = new Map<string, readonly Outlasting<Answer>[]>();

  constructor(options: OutlastingCommandsOptions<Answer>) {
    this.#options = options;
  }

  /** What `commandsServe` takes for the family. */
  readonly serves = async (call: ChannelCall): Promise<ChannelReply<Answer>> => {
    const { task, command } = call;
    const [earlier, ...others] = this.#outlasting.get(task) ?? [];
    if (earlier) {
      if (!earlier.reply) return { kind: 'busy', command: earlier.command };
      this.#outlasting.set(task, others);
      return earlier.reply;
    }
    const { limitMs, tooLong } = this.#options;
    const answer = this.#options.serve(call);
    const settled = await settledWithin(
      answer.then((value) => ({ value })),
      call.timeLeft ?? limitMs,
    );
    if (settled) return { kind: 'answer', answer: settled.value };
    if (call.timeLeft === undefined) {
      answer.catch(() => {});
      throw new Error(tooLong(command));
    }
    this.#keep(task, command, answer);
    return { kind: 'running', command };
  };

  /** For a task that has ended: nobody asks for its answers any more. */
  forget(task: string): void {
    this.#outlasting.delete(task);
  }

  #keep(task: string, command: string, answer: Promise<Answer>): void {
    const kept: Outlasting<Answer> = { command };
    this.#outlasting.set(task, [...(this.#outlasting.get(task) ?? []), kept]);
    const { limitMs, tooLong } = this.#options;
    // One that never ends would have all others of its task wait for ever.
    const settled = settledWithin(
      answer.then((value) => ({ value })),
      limitMs,
    );
    settled
      .then((inTime) => {
        if (!inTime) throw new Error(tooLong(command));
        kept.reply = { kind: 'earlier', command, answer: inTime.value };
      })
      .catch((error: unknown) => {
        const why = error instanceof Error ? error.message : String(error);
        const text = `Your earlier ${command} failed, and this command was not run: ${why}`;
        kept.reply = { kind: 'failed', text, code: 'FAILED' };
      });
  }
}
