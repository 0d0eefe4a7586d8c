import type { ConversationRound, LastTurn, LastTurnRound } from './records/conversation.ts';

/** Rounds as the home told them, oldest first, and how many messages the window had seen sent by then. */
export interface ReadRounds {
  readonly rounds: readonly ConversationRound[];
  readonly seq: number;
}

export interface DrawnRound {
  /** Stays the same from the moment that a message is sent, whoever tells of it first. */
  readonly key: string;
  readonly round: ConversationRound;
}

export interface StripRound extends DrawnRound {
  /** Stands above the newest round. */
  readonly older: boolean;
}

type MessageRound = Extract<ConversationRound, { readonly kind: 'message' }>;

/** The newest rounds as the strip above the main message draws them. */
export function stripRounds(
  lastTurn: LastTurn | null,
  seq: number,
  page: ReadRounds | null,
  limit: number,
): readonly StripRound[] {
  const rounds = roundsNow(lastTurn, seq, page).slice(-limit);
  return rounds.map((round, place) => ({ ...round, older: place < rounds.length - 1 }));
}

/**
 * The rounds that were read, with what the window has heard since: the messages sent after the read, and the replies
 * to those that it holds. `seq` counts the messages that the window has seen sent, the newest one included.
 */
export function roundsNow(
  lastTurn: LastTurn | null,
  seq: number,
  page: ReadRounds | null,
): readonly DrawnRound[] {
  const heard = lastTurn
    ? [...(lastTurn.previous ? [lastTurn.previous] : []), lastTurn].map((turn, place, { length }) => ({
        turn,
        number: seq - (length - 1 - place),
      }))
    : [];
  const isRead = ({ askId }: LastTurnRound) =>
    askId !== undefined && page?.rounds.some((round) => round.kind === 'message' && round.askId === askId);
  const since = heard.filter(({ turn, number }) => (page ? number > page.seq : true) && !isRead(turn));
  return keyed(
    [
      ...(page?.rounds.map((round) => (round.kind === 'message' ? withReply(round, heard) : round)) ?? []),
      ...since.map(({ turn, number }) => messageOf(turn, number)),
    ],
    seq,
  );
}

function withReply(round: MessageRound, heard: readonly { readonly turn: LastTurnRound }[]): MessageRound {
  const turn = heard.find((each) => round.askId !== undefined && each.turn.askId === round.askId)?.turn;
  if (!turn) return round;
  const takenBack = turn.takenBack ?? round.takenBack;
  // The event of a reply brings its line alone; the home's record may hold its words whole.
  const isSame = !turn.reply || (lineOf(turn) === lineOf(round) && round.reply !== null);
  return { ...round, reply: isSame ? round.reply : turn.reply, ...(takenBack && { takenBack }) };
}

function lineOf({ reply }: Pick<LastTurnRound, 'reply'>): string | undefined {
  return reply && 'text' in reply ? reply.text : undefined;
}

function messageOf(turn: LastTurnRound, number: number): MessageRound {
  const { askId = `message:${number}`, sentAt = 0, reply } = turn;
  return { ...turn, kind: 'message', id: askId, at: sentAt, ...(!reply && { waiting: true }) };
}

/** Messages are numbered back from the newest; what was done on cards has an id of its own from the start. */
function keyed(rounds: readonly ConversationRound[], seq: number): readonly DrawnRound[] {
  let number = seq + 1;
  return rounds
    .toReversed()
    .map((round) => {
      if (round.kind !== 'message') return { key: round.id, round };
      number -= 1;
      return { key: `message:${number}`, round };
    })
    .toReversed();
}
