import type { AskRecord } from '../../shared/records/ask.ts';
import type { ReplyLine } from '../../shared/records/conversation.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { CardThreads } from '../cards/cardThreads.ts';
import { redactSecretWords } from '../common/secretWords.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { AskCapture } from './asks.ts';
import type { FailedTurns } from './failedTurns.ts';
import type { SteerwrightLane } from './lane.ts';
import { savedPicturesOf } from './messagePictures.ts';
import { answerLine, problemLine } from './replyLine.ts';
import { problemOf, type SteerwrightTurn, type TurnFailure } from './turn.ts';

const THREAD_ANSWER_FAILED = '[steerwright] card-thread answer failed at turn end:';

export interface TurnEndCards {
  readonly threads: Pick<CardThreads, 'recordSteerwrightThreadAnswer' | 'giveUpAnswer'>;
  closeOut(writer: { readonly actor: 'steerwright' }): void;
}

export interface TurnEndHost {
  readonly tasks: Pick<TaskService, 'atomic' | 'capture'>;
  readonly inbox: Pick<InboxStore, 'ack' | 'endOutage'>;
  readonly lane: SteerwrightLane;
  readonly asks: AskCapture;
  readonly cards: TurnEndCards;
  readonly failures: FailedTurns;
  /** When this run of the app began. */
  readonly startedAt: number;
  readonly emit: (event: ZwEvent) => void;
}

/** A turn that is over, and has yet to be settled. */
export interface OverTurn {
  readonly turn: SteerwrightTurn;
  /** The messages that were handed to it and that no answer took in. */
  readonly returned: readonly string[];
  /** How many turns failed in a row, this one included. */
  readonly failuresInARow: number;
}

/**
 * Settles everything that a turn read, in one write: it has ended whole or not at all. Answers what tells of it, for
 * after that.
 */
export function endTurn({ turn, returned, failuresInARow }: OverTurn, host: TurnEndHost): () => void {
  const { tasks, inbox, asks, failures, emit } = host;
  const { failure } = turn;
  const { replies, allAnswered } = tasks.atomic(() => {
    answerThreads(turn, host);
    for (const askId of returned) parkAgain(askId, host);
    const error = failure && redactSecretWords(failure.error);
    asks.endTurn({ askIds: turn.askIds, closing: turn.closing || null, error });
    const replies = keepReplies(turn, tasks.capture);
    judgeMessages(turn, tasks.capture);
    if (failure) giveBack(turn, failure, failuresInARow, host);
    else {
      inbox.ack(turn.wakeIds);
      inbox.endOutage(STEERWRIGHT_RECIPIENT);
    }
    return { replies, allAnswered: failure === undefined && !leavesWaiting(turn, host) };
  });
  return () => {
    returnCards(host.cards);
    for (const [askId, { text, problem }] of replies) {
      emit({ type: 'steerwright_reply', text, askId, ...(problem && { problem }) });
    }
    if (failure) failures.tell(failure);
    else failures.answered(allAnswered);
  };
}

/** The closing words are the steerwright's line under each card that the captain wrote under. */
function answerThreads({ askIds, closing }: SteerwrightTurn, { tasks, cards }: TurnEndHost): void {
  try {
    const under = askIds.flatMap((askId) => tasks.capture.getAsk(askId)?.typedUnder?.cardId ?? []);
    for (const cardId of new Set(under)) cards.threads.recordSteerwrightThreadAnswer(cardId, closing);
  } catch (error) {
    console.error(THREAD_ANSWER_FAILED, error);
  }
}

/** Cards that the steerwright has answered under come back to the captain, since no turn of it runs. */
export function returnCards(cards: TurnEndCards): void {
  try {
    cards.closeOut({ actor: 'steerwright' });
  } catch (error) {
    console.error(THREAD_ANSWER_FAILED, error);
  }
}

/**
 * What stands beside each message. Those that are answered together show it once, beside the last; but where an earlier
 * problem stands, the answer takes its place.
 */
function keepReplies(
  turn: SteerwrightTurn,
  capture: TurnEndHost['tasks']['capture'],
): readonly (readonly [askId: string, reply: ReplyLine])[] {
  const { failure } = turn;
  const newest = turn.askIds.at(-1);
  const own = turn.replies().map(({ askId, words }) => {
    if (failure) return { askId, reply: askId === newest ? problemLine(problemOf(failure)) : undefined };
    return { askId, reply: words === undefined ? undefined : answerLine(words) };
  });
  const replies = own.flatMap(({ askId, reply }, place) => {
    const next = own.slice(place).find((later) => later.reply)?.reply;
    const shown = reply ?? (capture.getAsk(askId)?.reply ? next : undefined);
    return shown ? [[askId, shown] as const] : [];
  });
  for (const [askId, reply] of replies) capture.setReply(askId, reply);
  return replies;
}

/** Closing words answer a message for good. One whose turn failed is judged by the turn that serves it again. */
function judgeMessages(turn: SteerwrightTurn, capture: TurnEndHost['tasks']['capture']): void {
  const said = turn.replies().some(({ words }) => words !== undefined);
  for (const askId of turn.askIds) {
    if (turn.failure) capture.setAskDelivery(askId, 'held');
    else if (said) {
      capture.setAskDelivery(askId, 'covered');
      capture.markAnswered(askId, null);
    } else capture.setAskDelivery(askId, 'unresolved');
  }
}

/** What a failed turn read waits on the lane for another, longer after each failure. */
function giveBack(turn: SteerwrightTurn, { cutOff }: TurnFailure, inARow: number, host: TurnEndHost): void {
  const words = turn.askIds.flatMap((askId) => parkAgain(askId, host));
  host.lane.failed([...turn.wakeIds, ...words], inARow, cutOff?.resetsAt);
}

function parkAgain(askId: string, { tasks, lane }: TurnEndHost): readonly number[] {
  const ask = tasks.capture.getAsk(askId);
  return ask ? [lane.park(ask, savedPicturesOf(ask.attachments))] : [];
}

/**
 * Whether messages of failed turns still wait for an answer. Once the captain has seen what the last run left undone, has
 * gone on and was answered, those that are only offered on the failure card wait no longer.
 */
function leavesWaiting(turn: SteerwrightTurn, { tasks, lane, cards, startedAt }: TurnEndHost): boolean {
  const { capture } = tasks;
  const held = heldMessages(capture);
  const hasGoneOn = turn.askIds.some((askId) => (capture.getAsk(askId)?.at ?? 0) >= startedAt);
  if (!hasGoneOn) return held.length > 0;
  const parked = lane.parkedAskIds();
  for (const { id, typedUnder } of held) {
    if (parked.has(id)) continue;
    capture.setAskDelivery(id, 'unresolved');
    if (typedUnder) cards.threads.giveUpAnswer(typedUnder);
  }
  return held.some(({ id }) => parked.has(id));
}

/** The messages whose turn failed or was cut off. */
export function heldMessages(capture: TurnEndHost['tasks']['capture']): readonly AskRecord[] {
  return capture.listUnendedAsks().filter(({ delivery }) => delivery === 'held');
}
