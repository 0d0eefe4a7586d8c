import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { Card } from '../../../../shared/cards/card.ts';
import type { CardMessage, RevisionTarget } from '../../../../shared/cards/thread.ts';
import { formatTime } from '../../../../shared/i18n/language.ts';
import {
  cardPartsRemoved,
  cardViewAfterClose,
  cardViewCloseThread,
  cardViewEndedAt,
  cardViewLatestMessage,
  cardViewNewMessages,
  cardViewThread,
  cardViewWaitsForCrewmate,
  cardViewWaitsForSteerwright,
  cardViewWrittenBy,
} from '../../../../shared/i18n/messages.ts';
import { CloseGlyph, IconButton, motionToken } from '../../design/index.ts';
import { useShellStore } from '../../state/shell.ts';
import { NoteChips } from './NoteChips.tsx';
import { voiceWord } from './voiceWord.ts';
import './CardThread.css';

const NO_MESSAGES: readonly CardMessage[] = [];
/** How near the end still counts as reading the latest message. */
const AT_END_PX = 24;

export interface CardThreadProps {
  readonly card: Card;
  readonly onClose: () => void;
  /** Shows a changed part of the card. */
  readonly onTarget: (target: RevisionTarget) => void;
}

/** The conversation under a card, in a column of its own. */
export function CardThread({ card, onClose, onTarget }: CardThreadProps) {
  const messages = useShellStore(({ threads }) => threads[card.id] ?? NO_MESSAGES);
  const list = useRef<HTMLDivElement>(null);
  const { unread, isAway, toLatest } = useLatest(list, messages);
  return (
    <section className="card-thread" aria-label={cardViewThread()} data-card-thread>
      <header className="card-thread-head">
        <span>{cardViewThread()}</span>
        <IconButton size="sm" label={cardViewCloseThread()} data-key-command="cards.thread" onClick={onClose}>
          <CloseGlyph size={14} />
        </IconButton>
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached by the keyboard. */}
      <div ref={list} className="card-thread-list" tabIndex={0} data-thread-list>
        {messages.map((message) => (
          <Message key={message.id} message={message} card={card} onTarget={onTarget} />
        ))}
        {card.awaiting === 'answer' && <WaitingLine card={card} />}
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
        </button>
      )}
    </section>
  );
}

function Message({
  message,
  card,
  onTarget,
}: {
  readonly message: CardMessage;
  readonly card: Card;
  readonly onTarget: CardThreadProps['onTarget'];
}) {
  const { who, text, at, notes = [], contributor, clarification, revision } = message;
  return (
    <article className="card-message" data-who={who}>
      <header>
        <span className="card-message-who">{voiceWord(who)}</span>
        <time dateTime={new Date(at).toISOString()}>{formatTime(at)}</time>
      </header>
      {contributor && contributor.actor !== card.author && (
        <p className="card-thread-line">{cardViewWrittenBy({ who: contributor.label })}</p>
      )}
      {clarification && <p className="card-thread-line">{cardViewAfterClose()}</p>}
      {text !== '' && (
        <p className="card-message-text" dir="auto">
          {text}
        </p>
      )}
      {notes.length > 0 && (
        <div className="card-message-notes">
          <NoteChips notes={notes} />
        </div>
      )}
      {revision && (
        <div className="card-message-links">
          {revision.targets.map((target) => (
            <button
              key={`${target.region}${target.start}${target.label}`}
              type="button"
              onClick={() => onTarget(target)}
            >
              {target.label}
            </button>
          ))}
          {revision.removed > 0 && <span>{cardPartsRemoved({ count: revision.removed })}</span>}
        </div>
      )}
    </article>
  );
}

/** What a reply waits for, in the app's own words. */
function WaitingLine({ card }: { readonly card: Card }): ReactNode {
  const isCrewmates = card.author === 'crewmate' || card.answeredBy === 'crewmate';
  return (
    <p
      className="card-thread-line"
      role="status"
      data-thread-waiting={isCrewmates ? 'crewmate' : 'steerwright'}
    >
      {isCrewmates ? cardViewWaitsForCrewmate() : cardViewWaitsForSteerwright()}
    </p>
  );
}

/** Keeps the end in sight for whoever reads there, and counts what arrives for whoever reads above. */
function useLatest(list: { readonly current: HTMLDivElement | null }, messages: readonly CardMessage[]) {
  const [isAway, setAway] = useState(false);
  const [unread, setUnread] = useState(0);
  const count = useRef(messages.length);

  useLayoutEffect(() => {
    const element = list.current;
    const arrived = messages.length - count.current;
    count.current = messages.length;
    if (!element || arrived <= 0) return;
    if (isAway) setUnread((before) => before + arrived);
    else element.scrollTop = element.scrollHeight;
  }, [list, messages, isAway]);
  useEffect(() => {
    const element = list.current;
    if (!element) return;
    element.scrollTop = element.scrollHeight;
    const follow = () => {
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
    const first = element.querySelectorAll<HTMLElement>('.card-message')[messages.length - unread];
    const behavior = motionToken(element, '--dur-med') > 0 ? 'smooth' : 'instant';
    if (unread > 0 && first) first.scrollIntoView({ block: 'start', behavior });
    else element.scrollTo({ top: element.scrollHeight, behavior });
    setUnread(0);
    element.focus({ preventScroll: true });
  };
  return { isAway, unread, toLatest };
}
