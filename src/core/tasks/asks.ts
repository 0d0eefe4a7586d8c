import {
  type AskAttachedVia,
  type AskDelivery,
  type AskDeliveryEntry,
  type AskRecord,
  type AskReply,
  type AskTurnState,
  NO_DELIVERY_FACTS,
  ownWordsOf,
} from '../../shared/records/ask.ts';
import type { LastTurn, LastTurnRound } from '../../shared/records/conversation.ts';
import type { AskPatch, NewAsk } from '../storage/tasks/askStore.ts';
import type { TaskWriter } from './taskWriter.ts';

/** A message as it arrives; what it leaves out, it doesn't have. */
export type OpenedAsk = Pick<NewAsk, 'id' | 'text'> & Partial<Omit<NewAsk, 'id' | 'text'>>;

export interface AttachedAs {
  readonly via: AskAttachedVia;
  /** The message started the task. */
  readonly started?: boolean;
  /** The message is about the task, which is not its work yet. */
  readonly tie?: boolean;
  /** The question to the task's crewmate whose answer the message waits for. */
  readonly requestId?: string;
}

/** Keeps the captain's messages: their words, the work they caused and what came back. */
export function askOperations(writer: TaskWriter) {
  const { asks, events, tasks } = writer;

  function mustGet(askId: string): AskRecord {
    const ask = asks.get(askId);
    if (ask === undefined) throw new Error(`There is no message "${askId}"`);
    return ask;
  }

  function patch(askId: string, fields: AskPatch): void {
    writer.write(() => {
      mustGet(askId);
      asks.patch(askId, fields);
      writer.announce([]);
    });
  }

  return {
    openAsk(ask: OpenedAsk): AskRecord {
      return writer.write(() => {
        const hint = ask.hintTaskId ?? null;
        asks.insert({
          captainText: null,
          at: writer.now,
          through: null,
          attachments: [],
          messageFiles: [],
          typedUnder: null,
          correctionOf: null,
          ...ask,
          hintTaskId: hint !== null && tasks.has(hint) ? hint : null,
        });
        writer.announce([]);
        return mustGet(ask.id);
      });
    },

    /**
     * Attaches a message to a task, whose timeline then holds its words. A tie becomes the message's work when the
     * message is attached again without one. The message itself names the first task that is its work.
     */
    attachAsk(askId: string, taskId: string, { via, started, tie, requestId }: AttachedAs): void {
      writer.write(() => {
        const ask = mustGet(askId);
        const attachments = events.attachmentsOf([askId]);
        const before = attachments.find((attachment) => attachment.taskId === taskId);
        const isTie = tie === true && before?.tie !== false;
        const isStart = started === true || before?.started === true;
        const data = {
          via,
          // Threads and origins are read from these lines, so a long timeline must not fold them.
          journal: true,
          ...(isStart && { started: true }),
          ...(isTie && { tie: true }),
        };
        if (before === undefined) {
          const text = ownWordsOf(ask);
          writer.addEvent({ taskId, actor: 'captain', kind: 'ask', text, ref: askId, data });
        } else if (before.tie !== isTie || before.started !== isStart) {
          events.changeAttachment(askId, taskId, data);
          writer.touched(taskId);
        }
        const hasWork = attachments.some((attachment) => !attachment.tie);
        if (ask.taskId === null || (!isTie && !hasWork)) patch(askId, { taskId, attachedVia: via });
        if (requestId !== undefined) patch(askId, { requestId });
      });
    },

    closeAsk: (askId: string, turnState: Exclude<AskTurnState, 'open'>): void => patch(askId, { turnState }),

    setAskDelivery(askId: string, delivery: AskDelivery, noticeCardId?: string | null): void {
      patch(askId, { delivery, ...(noticeCardId !== undefined && { noticeCardId }) });
    },

    /** Adds what a turn did to each message that it had read by then. */
    noteDelivery(askIds: readonly string[], entry: AskDeliveryEntry): void {
      writer.write(() => {
        for (const askId of askIds) {
          const { deliveryFacts } = mustGet(askId);
          patch(askId, { deliveryFacts: { ...deliveryFacts, entries: [...deliveryFacts.entries, entry] } });
        }
      });
    },

    /** The message needs an answer again: from here on only what is done for it later counts. */
    fallsDue(askId: string, delivery: 'pending' | 'retrying'): void {
      writer.write(() => {
        const { deliveryFacts } = mustGet(askId);
        const retryOf = String(deliveryFacts.entries.length);
        patch(askId, { delivery, deliveryFacts: { ...deliveryFacts, retryOf } });
      });
    },

    /** The message is asked anew, as if nothing had been done for it. */
    forgetDelivery: (askId: string): void => patch(askId, { deliveryFacts: NO_DELIVERY_FACTS }),

    /** Ends a message with the card that answered it, or with none. */
    markAnswered: (askId: string, answerCardId: string | null): void =>
      patch(askId, { answerCardId, acceptedAt: writer.now }),

    /** Keeps what stands beside the message in the conversation. */
    setReply: (askId: string, reply: AskReply): void => patch(askId, { reply }),

    /** From here on nothing is owed to the message. */
    takeBackAsk: (askId: string): void =>
      patch(askId, { takenBackAt: writer.now, delivery: 'covered', acceptedAt: writer.now }),

    getAsk: (askId: string): AskRecord | undefined => asks.get(askId),
    /** The oldest first, as in every list of messages. */
    listAsks: (): readonly AskRecord[] => asks.list(),
    /** The messages whose turn has not ended. */
    listOpenAsks: (): readonly AskRecord[] => asks.listOpen(),
    /** The messages without an accepted answer. */
    listUnendedAsks: (): readonly AskRecord[] => asks.listUnended(),

    /** The newest message with its reply, and the one before it. */
    lastTurn(): LastTurn | null {
      const [newest, before] = asks.newest(2).map(roundOf);
      return newest === undefined ? null : { ...newest, previous: before ?? null };
    },
  };
}

function roundOf(ask: AskRecord): LastTurnRound {
  return {
    askId: ask.id,
    sentAt: ask.at,
    you: ownWordsOf(ask),
    reply: ask.reply,
    ...(ask.through && { through: ask.through }),
    ...(ask.takenBackAt !== null && { takenBack: true }),
  };
}
