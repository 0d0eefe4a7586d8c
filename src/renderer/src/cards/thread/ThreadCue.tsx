import type { Card } from '../../../../shared/cards/card.ts';
import type { CardMessage } from '../../../../shared/cards/thread.ts';
import {
  cardViewShowThread,
  cardViewShowThreadWorking,
  cardViewWorking,
} from '../../../../shared/i18n/messages.ts';
import { ChevronGlyph } from '../../design/index.ts';
import { voiceWord } from './voiceWord.ts';

export interface ThreadCueProps {
  readonly card: Card;
  readonly messages: readonly CardMessage[];
  readonly onOpen: () => void;
}

/** The latest line of a folded thread, at the foot of its card. */
export function ThreadCue({ card, messages, onOpen }: ThreadCueProps) {
  const last = messages.findLast(({ text }) => text !== '') ?? messages.at(-1);
  if (!last) return null;
  const isWorking = card.awaiting === 'answer';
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
      <span className="card-thread-cue-who" data-who={last.who}>
        {voiceWord(last.who)}
      </span>
      <span className="card-thread-cue-text" dir="auto">
        {last.text}
      </span>
      {isWorking && <span className="card-thread-cue-state">{cardViewWorking()}</span>}
      <ChevronGlyph size={12} />
    </button>
  );
}
