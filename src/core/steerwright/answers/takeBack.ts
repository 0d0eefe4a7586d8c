import { type AskRecord, askReceipt } from '../../../shared/records/ask.ts';
import { TAKE_BACK_WINDOW_MS, type TakeBackResult } from '../../../shared/records/conversation.ts';
import { taskHandle } from '../../../shared/records/task.ts';
import type { HostCards } from '../../cards/hostCards.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../../storage/inbox/recipients.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { TakenBackFacts } from '../../wakes/answers.ts';
import type { TypedWake } from '../../wakes/wake.ts';
import { factsOf } from '../../wakes/wakeWords.ts';
import { askIdOf } from '../lane.ts';
import type { SteerwrightTurn } from '../turn.ts';

export interface TakeBackHost {
  readonly tasks: Pick<TaskService, 'atomic' | 'capture' | 'get'>;
  readonly inbox: Pick<InboxStore, 'enqueue' | 'allFor' | 'ack'>;
  readonly hostCards: Pick<HostCards, 'withdrawHostCard'>;
  /** The card that the message was written under waits for its answer no longer. */
  readonly giveUp: (typedUnder: NonNullable<AskRecord['typedUnder']>) => void;
  readonly now: () => number;
  readonly runningTurn: () => SteerwrightTurn | undefined;
  /** Hands words to the running turn. */
  readonly tellTurn: (wake: TypedWake) => void;
}

interface TakenBack {
  readonly result: TakeBackResult;
  readonly afterwards: () => void;
}

/** Takes messages back, as far as they got: unread words are withdrawn, and what was done for them is undone. */
export class TakeBack {
  readonly #host: TakeBackHost;

  constructor(host: TakeBackHost) {
    this.#host = host;
  }

  /** Why the message can't be taken back any more. */
  refusal(askId: string): Extract<TakeBackResult, { outcome: 'refused' }>['reason'] | undefined {
    const ask = this.#host.tasks.capture.getAsk(askId);
    if (ask === undefined) return 'unknown';
    if (ask.takenBackAt !== null) return 'taken-back';
    return this.#host.now() - ask.at > TAKE_BACK_WINDOW_MS ? 'past-window' : undefined;
  }

  /** Takes a message back in one write; `afterwards` tells of it once that is kept. */
  takeBack(askId: string): TakenBack {
    const { tasks, inbox, hostCards, giveUp, runningTurn } = this.#host;
    const reason = this.refusal(askId);
    const ask = tasks.capture.getAsk(askId);
    if (reason !== undefined || ask === undefined) {
      return { result: { outcome: 'refused', reason: reason ?? 'unknown' }, afterwards: () => {} };
    }
    const turn = runningTurn();
    const isServed = turn !== undefined && [...turn.messages, ...turn.owed].includes(askId);
    const waiting = inbox.allFor(STEERWRIGHT_RECIPIENT);
    const rows = waiting.filter((row) => askIdOf(row) === askId);
    const retries = waiting.filter((row) => factsOf(row, 'answer-missing')?.askId === askId);
    // A turn that failed may have acted before it gave the words back.
    const isUnread = rows.length > 0 && ask.deliveryFacts.entries.length === 0;
    tasks.atomic(() => {
      tasks.capture.takeBackAsk(askId);
      inbox.ack([...rows, ...retries].map(({ id }) => id));
      if (isServed) return;
      if (ask.turnState === 'open') tasks.capture.closeAsk(askId, 'closed');
      if (isUnread) tasks.capture.setReply(askId, { withdrawn: true });
      else this.#undo(askId);
    });
    return {
      result: { outcome: isServed ? 'stopping' : isUnread ? 'withdrawn' : 'undoing' },
      afterwards: () => {
        if (ask.noticeCardId !== null) hostCards.withdrawHostCard(ask.noticeCardId, 'taken back');
        if (ask.typedUnder) giveUp(ask.typedUnder);
        if (turn && isServed) this.stop(turn, ask);
      },
    };
  }

  /** The turn that has the message does nothing more for it. */
  stop(turn: SteerwrightTurn, ask: AskRecord): void {
    turn.takenBack.add(ask.id);
    this.#host.tellTurn(this.#wakeOf(ask));
  }

  /** Undoes, once the turn has ended, what it still did for messages that were taken back meanwhile. */
  turnEnded(turn: SteerwrightTurn): void {
    for (const askId of turn.takenBack) this.undoCaused(askId);
  }

  /** The turn that worked for a message when it was taken back is over: what it did until then is undone. */
  undoCaused(askId: string): void {
    const ask = this.#host.tasks.capture.getAsk(askId);
    if (ask && this.#causedBy(ask).length > 0) this.#undo(askId);
  }

  /** Has a turn undo what a message caused. */
  #undo(askId: string): void {
    const { tasks, inbox } = this.#host;
    const ask = tasks.capture.getAsk(askId);
    if (ask === undefined) return;
    inbox.enqueue(STEERWRIGHT_RECIPIENT, this.#wakeOf(ask), askId, 'agent');
  }

  #wakeOf(ask: AskRecord): TypedWake {
    const { capture } = this.#host.tasks;
    const replacement = capture.listUnendedAsks().findLast(({ correctionOf }) => correctionOf === ask.id);
    const facts: TakenBackFacts = {
      askId: ask.id,
      excerpt: askReceipt(ask),
      sentAt: new Date(ask.at).toISOString(),
      caused: this.#causedBy(ask),
      ...(replacement && { replacement: askReceipt(replacement) }),
    };
    return { facts: { kind: 'taken-back', ...facts } };
  }

  #causedBy({ deliveryFacts }: AskRecord): TakenBackFacts['caused'] {
    return deliveryFacts.entries.flatMap((entry) => {
      if (entry.outcome !== 'action' || entry.kind === 'reaction') return [];
      const { tool, ref } = entry;
      const task = ref === undefined ? undefined : this.#host.tasks.get(ref);
      if (task) return { tool, task: { id: task.id, key: taskHandle(task), title: task.title } };
      return { tool, ...(ref !== undefined && { ref }) };
    });
  }
}
