import { conversationWorking, steerwrightPictureOnly } from '../../../shared/i18n/messages.ts';
import type { ConversationRound, LastTurnRound } from '../../../shared/records/conversation.ts';

/** How the steerwright's side of a round stands. */
export interface RoundReply {
  readonly state: 'working' | 'reply' | 'problem';
  /** One line. */
  readonly line: string;
  /** All that was said. */
  readonly words: string;
}

/** The captain's words; a message that was only pictures has none of its own. */
export function captainWords({ you }: Pick<LastTurnRound, 'you'>): string {
  return you.trim() === '' ? steerwrightPictureOnly() : you;
}

/**
 * The steerwright's side of a round, if it has one. Only the newest round says that an answer is on its way: it answers
 * what was written before it, too.
 */
export function replyOf(
  round: ConversationRound,
  isNewest: boolean,
  steerwrightBusy: boolean,
): RoundReply | undefined {
  if (round.kind === 'choice') return undefined;
  const { reply } = round;
  if (reply && 'text' in reply) {
    const { text: line, words = line, problem } = reply;
    return { state: problem ? 'problem' : 'reply', line, words };
  }
  const isAwaited = round.kind === 'message' && !reply && (round.waiting || steerwrightBusy);
  if (!isNewest || !isAwaited) return undefined;
  return { state: 'working', line: conversationWorking(), words: conversationWorking() };
}
