/*
 * Sums up a thread in one button that opens it: who spoke last, what they said and whether an
 * answer is being worked on. It reads the same useThread state as the open thread, so both agree.
 */
import type { Card } from '../../../../shared/cards/card.ts';
import {
  cardViewNotesQueued,
  cardViewShowThread,
  cardViewShowThreadWorking,
  cardViewWorking,
} from '../../../../shared/i18n/messages.ts';
import { ChevronGlyph } from '../../design/index.ts';
import { lineWords } from './lineWords.ts';
import { useThread } from './useThread.ts';
import { voiceWord } from './voiceWord.ts';

export interface ThreadCueProps {
  readonly card: Card;
  readonly onOpen: () => void;
}

/** The latest line of a folded thread, at the foot of its card. */
export function ThreadCue({ card, onOpen }: ThreadCueProps) {
  const { messages, notes, isWorking } = useThread(card);
  // Passes over messages with empty text, unless there are no others; then the very last one
  // stands.
  const last = messages.findLast(({ text }) => text !== '') ?? messages.at(-1);
  if (!last && notes.length === 0) return null;
  // With queued notes but no message, the line speaks for the captain, whose notes they are.
  const who = last?.who ?? 'captain';
  // The label replaces the button's content for screen readers, so it has to carry the working
  // state too.
  const name = isWorking ? cardViewShowThreadWorking() : cardViewShowThread({ count: messages.length });
  return (
    <button
      type="button"
      className="card-thread-cue"
      aria-label={name}
      data-key-command="cards.thread"
      data-thread-cue
      onClick={onOpen}
    >
      <span className="card-thread-cue-who" data-who={who}>
        {voiceWord(who)}
      </span>
      <span className="card-thread-cue-text" dir="auto">
        {last ? lineWords(last) : cardViewNotesQueued({ count: notes.length })}
      </span>
      {isWorking && <span className="card-thread-cue-state">{cardViewWorking()}</span>}
      <ChevronGlyph size={12} />
    </button>
  );
}
