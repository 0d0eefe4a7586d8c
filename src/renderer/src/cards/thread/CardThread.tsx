/*
 * Draws a card's thread as a scrolling column: messages first, then queued notes, then lines on
 * who is at work, what is awaited and when the card ended. useThread supplies the content, and
 * useLatest watches the same list element to decide whether new messages pull the view down or are
 * counted as unread. While the reader is away from the end, a button shows that count and leads to
 * the first unread message. Either control in the header calls onClose, whether the thread has a
 * column of its own or the card's place.
 */
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { Card } from '../../../../shared/cards/card.ts';
import type { CardMessage, RevisionTarget } from '../../../../shared/cards/thread.ts';
import { threadWaitWords } from '../../../../shared/cards/threadWait.ts';
import { formatTime } from '../../../../shared/i18n/language.ts';
import {
  cardViewCloseThread,
  cardViewEndedAt,
  cardViewLatestMessage,
  cardViewNewMessages,
  cardViewNotesQueued,
  cardViewThread,
  conversationWorking,
} from '../../../../shared/i18n/messages.ts';
import { CloseGlyph, IconButton, motionToken } from '../../design/index.ts';
import { CommandKey } from '../../keys/CommandKey.tsx';
import { NoteChips } from './NoteChips.tsx';
import { ThreadMessage } from './ThreadMessage.tsx';
import { ThreadSwitch } from './ThreadSwitch.tsx';
import { useThread } from './useThread.ts';
import { voiceWord } from './voiceWord.ts';
import './CardThread.css';

/** How near the end still counts as reading the latest message. */
const AT_END_PX = 24;

export interface CardThreadProps {
  readonly card: Card;
  /** It stands in the card's place, on a stage that is too narrow for both. */
  readonly isInPlace: boolean;
  /** What a crewmate that is to answer does now. */
  readonly crewmateDoing: ReactNode;
  readonly onClose: () => void;
  /** Shows a changed part of the card. */
  readonly onTarget: (target: RevisionTarget) => void;
}

/** The conversation under a card, in a column of its own. */
export function CardThread({ card, isInPlace, crewmateDoing, onClose, onTarget }: CardThreadProps) {
  // Without a wait, isWorking is false too, so the line about who is at work never stands without
  // the line on what is awaited.
  const { messages, notes, wait, isWorking } = useThread(card);
  const list = useRef<HTMLDivElement>(null);
  const { unread, isAway, toLatest } = useLatest(list, messages);
  return (
    <section className="card-thread" aria-label={cardViewThread()} data-card-thread>
      <header className="card-thread-head">
        <span>{cardViewThread()}</span>
        {isInPlace ? (
          <ThreadSwitch to="card" count={messages.length} onShow={onClose} />
        ) : (
          <IconButton
            size="sm"
            label={cardViewCloseThread()}
            data-key-command="cards.thread"
            onClick={onClose}
          >
            <CloseGlyph size={14} />
          </IconButton>
        )}
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached by the keyboard. */}
      <div ref={list} className="card-thread-list" tabIndex={0} data-thread-list>
        {messages.map((message) => (
          <ThreadMessage key={message.id} message={message} card={card} onTarget={onTarget} />
        ))}
        {notes.length > 0 && (
          <div className="card-message-notes" data-thread-notes>
            <p className="card-thread-line">{cardViewNotesQueued({ count: notes.length })}</p>
            <NoteChips cardId={card.id} notes={notes} />
          </div>
        )}
        {wait && wait.on !== 'rework' && isWorking && (
          <p className="card-thread-doing" data-thread-doing>
            <span className="card-message-who">{voiceWord(wait.on)}</span>
            {wait.on === 'crewmate' ? crewmateDoing : <span>{conversationWorking()}</span>}
          </p>
        )}
        {wait && (
          <p
            className="card-thread-line"
            role="status"
            data-thread-waiting={wait.on}
            data-thread-hold={wait.hold}
          >
            {threadWaitWords(wait)}
          </p>
        )}
        {card.ended && (
          <p className="card-thread-line" data-thread-ended>
            {cardViewEndedAt({ time: formatTime(card.ended.at) })}
          </p>
        )}
      </div>
      {isAway && (
        <button
          type="button"
          className="card-thread-jump"
          data-thread-jump
          aria-label={cardViewLatestMessage()}
          onClick={toLatest}
        >
          {unread > 0 && <span>{cardViewNewMessages({ count: unread })}</span>}
          <span aria-hidden="true">↓</span>
          <CommandKey command="cards.thread-new" />
        </button>
      )}
    </section>
  );
}

/** Keeps the end in sight for whoever reads there, and counts what arrives for whoever reads above. */
function useLatest(list: { readonly current: HTMLDivElement | null }, messages: readonly CardMessage[]) {
  // Changed by the scroll listener alone; toLatest leaves it to the scroll events that its own
  // jump sets off.
  const [isAway, setAway] = useState(false);
  const [unread, setUnread] = useState(0);
  // The message count at the last layout pass. It starts at the current length, so messages
  // present at mount don't count as arrivals.
  const count = useRef(messages.length);

  // Runs before the browser paints, so a reader at the end doesn't see the list grow first and
  // jump afterwards.
  useLayoutEffect(() => {
    const element = list.current;
    const arrived = messages.length - count.current;
    count.current = messages.length;
    // A change of isAway runs this again with nothing new, and a shorter list gives a negative
    // number; both stop here. From 5 messages to 7, arrived is 2.
    if (!element || arrived <= 0) return;
    // isAway still tells where the reader was before the arrival. Measuring now would include the
    // new message's height and could take a reader at the end for one who is away.
    if (isAway) setUnread((before) => before + arrived);
    else element.scrollTop = element.scrollHeight;
  }, [list, messages, isAway]);
  useEffect(() => {
    const element = list.current;
    if (!element) return;
    element.scrollTop = element.scrollHeight;
    const follow = () => {
      // With a scrollHeight of 1000 and a clientHeight of 400, a scrollTop of 580 leaves 20 pixels
      // and counts as the end, while 570 leaves 30 and doesn't.
      const isAbove = element.scrollHeight - element.scrollTop - element.clientHeight > AT_END_PX;
      setAway(isAbove);
      if (!isAbove) setUnread(0);
    };
    element.addEventListener('scroll', follow, { passive: true });
    return () => element.removeEventListener('scroll', follow);
  }, [list]);

  const toLatest = () => {
    const element = list.current;
    if (!element) return;
    // The unread messages are the last ones: with 10 messages and 3 unread, index 7 is the first
    // of them. This needs one .card-message element for each message, in the same order. With none
    // unread the index is past the end, and the jump goes to the bottom.
    const first = element.querySelectorAll<HTMLElement>('.card-message')[messages.length - unread];
    const behavior = motionToken(element, '--dur-med') > 0 ? 'smooth' : 'instant';
    if (unread > 0 && first) first.scrollIntoView({ block: 'start', behavior });
    else element.scrollTo({ top: element.scrollHeight, behavior });
    // Cleared here because a jump to the first unread message may stop short of the end, where the
    // listener would not clear it.
    setUnread(0);
    // The button goes once the end is reached and would take the focus with it. The list takes it
    // instead, without a scroll of its own that would disturb the jump.
    element.focus({ preventScroll: true });
  };
  return { isAway, unread, toLatest };
}
