import type { AskRecord } from '../../shared/records/ask.ts';
import type { ReplyLine } from '../../shared/records/conversation.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { CardThreads } from '../cards/cardThreads.ts';
import { redactSecretWords } from '../common/secretWords.ts';
import type { CaptainStarts } from '../crew/crewCore.ts';
import type { TurnDecision } from '../storage/decisionStore.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { factsOf } from '../wakes/wakeWords.ts';
import type { AnswerDeliveryCheck } from './answers/answerDeliveryCheck.ts';
import type { TakeBack } from './answers/takeBack.ts';
import type { AskCapture } from './asks.ts';
import type { FailedTurns } from './failedTurns.ts';
import type { SteerwrightLane } from './lane.ts';
import { savedPicturesOf } from './messagePictures.ts';
import { problemLine } from './problemLine.ts';
import { problemOf, type SteerwrightTurn, type TurnFailure } from './turn.ts';

const THREAD_ANSWER_FAILED = '[steerwright] card-thread answer failed at turn end:';

export interface TurnEndCards {
  readonly threads: Pick<CardThreads, 'recordSteerwrightThreadAnswer' | 'giveUpAnswer'>;
  closeOut(writer: { readonly actor: 'steerwright' }): void;
}

export interface TurnEndHost {
  readonly tasks: Pick<TaskService, 'atomic' | 'capture' | 'get'>;
  readonly inbox: Pick<InboxStore, 'ack' | 'endOutage'>;
  readonly lane: SteerwrightLane;
  readonly asks: AskCapture;
  readonly cards: TurnEndCards;
  readonly failures: FailedTurns;
  readonly answers: AnswerDeliveryCheck;
  readonly takeBack: TakeBack;
  readonly heldStarts: CaptainStarts;
  readonly recordTurn: (decision: TurnDecision) => void;
  /** Told within the write which wakes a turn has read, and which cards it showed. */
  readonly wakesRead: (rowIds: readonly number[], cardIds: readonly string[]) => void;
  readonly now: () => number;
  readonly emit: (event: ZwEvent) => void;
}

/** A turn that is over, and has yet to be settled. */
export interface OverTurn {
  readonly turn: SteerwrightTurn;
  /** The messages that were handed to it and that no answer took in. */
  readonly returned: readonly string[];
  /** How many turns failed in a row, this one included. */
  readonly failuresInARow: number;
  /** An answer as it stands beside its message. */
  readonly answerLine: (words: string) => ReplyLine;
}

/**
 * Settles everything that a turn read, in one write: it has ended whole or not at all. Answers what tells of it, for
 * after that.
 */
export function endTurn(over: OverTurn, host: TurnEndHost): () => void {
  const { turn, returned, failuresInARow } = over;
  const { tasks, inbox, asks, failures, emit } = host;
  const { failure } = turn;
  const { replies, unanswered, allAnswered, starts } = tasks.atomic(() => {
    for (const keep of turn.unkept) keep();
    answerThreads(turn, host);
    for (const askId of returned) parkAgain(askId, host);
    const error = failure && redactSecretWords(failure.error);
    const late = failure || turn.retryOf === undefined ? [] : [turn.retryOf];
    asks.endTurn({ askIds: [...turn.askIds, ...late], closing: turn.closing || null, error });
    const replies = keepReplies(over, tasks.capture, !failures.stopped);
    host.takeBack.turnEnded(turn);
    const unanswered = host.answers.endTurn(turn);
    const starts = host.heldStarts.turnEnded(turn.wakeIds, failure ? 'failed' : 'clean');
    if (failure) giveBack(turn, failure, { failuresInARow, finished: starts.finished }, host);
    else {
      host.wakesRead(turn.wakeIds, turn.cardIds);
      inbox.ack(turn.wakeIds);
      inbox.endOutage(STEERWRIGHT_RECIPIENT);
    }
    host.recordTurn(decisionOf(turn, error, tasks));
    return {
      starts,
      replies,
      unanswered,
      allAnswered: failure === undefined && heldMessages(tasks.capture).length === 0,
    };
  });
  return () => {
    starts.afterwards();
    returnCards(host.cards);
    host.answers.tell(unanswered);
    for (const [askId, { text, problem }] of replies) {
      emit({ type: 'steerwright_reply', text, askId, ...(problem && { problem }) });
    }
    if (failure) failures.tell(failure);
    else failures.answered(allAnswered);
  };
}

/** The closing words, else what was done, are the steerwright's line under each card that the captain wrote under. */
function answerThreads(
  { owed, closing, didLast, failure }: SteerwrightTurn,
  { tasks, cards, answers, now }: TurnEndHost,
): void {
  const words = closing || (failure ? '' : didLast);
  try {
    const under = owed.flatMap((askId) => tasks.capture.getAsk(askId)?.typedUnder?.cardId ?? []);
    for (const cardId of new Set(under)) {
      const isRecorded = cards.threads.recordSteerwrightThreadAnswer(cardId, words);
      if (isRecorded) answers.creditReply(cardId, owed, now());
    }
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
  { turn, answerLine }: OverTurn,
  capture: TurnEndHost['tasks']['capture'],
  triesAgain: boolean,
): readonly (readonly [askId: string, reply: ReplyLine])[] {
  const { failure } = turn;
  const newest = turn.askIds.at(-1);
  const own = turn.replies().map(({ askId, words }) => {
    if (failure) {
      return { askId, reply: askId === newest ? problemLine(problemOf(failure), triesAgain) : undefined };
    }
    return { askId, reply: words === undefined ? undefined : answerLine(words) };
  });
  const replies = own.flatMap(({ askId, reply }, place) => {
    const next = own.slice(place).find((later) => later.reply)?.reply;
    const shown = reply ?? (capture.getAsk(askId)?.reply ? next : undefined);
    return shown ? [[askId, shown] as const] : [];
  });
  const kept = [...replies, ...lateReplies(turn, capture, answerLine)];
  for (const [askId, reply] of kept) capture.setReply(askId, reply);
  return kept;
}

/** What a turn says of messages that earlier ones read: the answer that it owed, and what it undid. */
function lateReplies(
  { rows, retryOf, shownCard, askIds, closing, failure }: SteerwrightTurn,
  capture: TurnEndHost['tasks']['capture'],
  answerLine: OverTurn['answerLine'],
): readonly (readonly [askId: string, reply: ReplyLine])[] {
  if (failure) return [];
  const answer = shownCard ?? closing;
  const before = retryOf === undefined ? undefined : capture.getAsk(retryOf)?.reply;
  const owed = retryOf !== undefined && answer !== '' && (!before || 'problem' in before);
  const undone = rows.flatMap((row) => factsOf(row, 'taken-back')?.askId ?? []).at(-1);
  return [
    ...(owed ? [[retryOf, answerLine(answer)] as const] : []),
    ...(undone !== undefined && askIds.length === 0 && closing !== ''
      ? [[undone, answerLine(closing)] as const]
      : []),
  ];
}

/** What a failed turn read waits on the lane for another, longer after each failure. */
function giveBack(
  turn: SteerwrightTurn,
  { cutOff }: TurnFailure,
  { failuresInARow, finished }: { readonly failuresInARow: number; readonly finished: readonly number[] },
  host: TurnEndHost,
): void {
  const words = turn.askIds.flatMap((askId) => parkAgain(askId, host));
  host.inbox.ack(finished);
  const wakes = turn.wakeIds.filter((id) => !finished.includes(id));
  host.lane.failed([...wakes, ...words], failuresInARow, cutOff?.resetsAt);
}

/** What the turn did for the tasks that its wakes were about, as their records keep it. */
function decisionOf(
  { decision: id, trigger, rows, tools, delivered, failure }: SteerwrightTurn,
  error: string | undefined,
  tasks: Pick<TaskService, 'get'>,
): TurnDecision {
  const about = rows.flatMap(({ ref }) => (ref !== undefined && tasks.get(ref) ? ref : []));
  return {
    id,
    taskIds: [...new Set(about)],
    read: rows.map(({ facts }) => facts?.kind ?? 'words'),
    trigger,
    tools,
    delivered,
    ...(failure
      ? { outcome: 'failed', inbox: 'released', error: error ?? '' }
      : { outcome: 'served', inbox: 'acknowledged' }),
  };
}

/** Words that were taken back wait for nobody. */
function parkAgain(askId: string, { tasks, lane }: TurnEndHost): readonly number[] {
  const ask = tasks.capture.getAsk(askId);
  return ask?.takenBackAt === null ? [lane.park(ask, savedPicturesOf(ask.attachments))] : [];
}

/** The messages whose turn failed or was cut off. */
export function heldMessages(capture: TurnEndHost['tasks']['capture']): readonly AskRecord[] {
  return capture.listUnendedAsks().filter(({ delivery }) => delivery === 'held');
}
