/*
 * Draws one message of a thread: a header with voice and time, then whichever of contributor,
 * text, notes, settings and revision links the message has. Choosing a link passes its target up
 * through onTarget; the message itself doesn't move the card.
 */
import { useState } from 'react';
import type { Card } from '../../../../shared/cards/card.ts';
import type { CardMessage, CardRevisionLinks, RevisionTarget } from '../../../../shared/cards/thread.ts';
import { formatTime } from '../../../../shared/i18n/language.ts';
import {
  cardPartsRemoved,
  cardViewAfterClose,
  cardViewFewerLinks,
  cardViewMoreLinks,
  cardViewNoLinks,
  cardViewRevisedBy,
  cardViewWrittenBy,
} from '../../../../shared/i18n/messages.ts';
import { throughWords } from '../../../../shared/words/throughWords.ts';
import { lineWords } from './lineWords.ts';
import { NoteChips } from './NoteChips.tsx';
import { ReplySettings } from './ReplySettings.tsx';
import { voiceWord } from './voiceWord.ts';

/** More changed parts than these are folded. */
const LINKS_SHOWN = 4;

export interface ThreadMessageProps {
  readonly message: CardMessage;
  /**
   * Needed for its author, against whom the contributor is compared, and for its id, which the
   * note chips use.
   */
  readonly card: Card;
  /** Shows a changed part of the card. */
  readonly onTarget: (target: RevisionTarget) => void;
}

/** One line of a card's thread. */
export function ThreadMessage({ message, card, onTarget }: ThreadMessageProps) {
  // Absent notes and settings become empty lists, so the length checks below need no other case.
  // For a revision, text only decides whether the line is drawn; lineWords then words it from the
  // time.
  const { who, text, at, notes = [], settings = [], contributor, clarification, revision } = message;
  const through = throughWords(message);
  // Holds the function, not its result: it is called only when the contributor is someone other
  // than the card's author.
  const writtenBy = revision ? cardViewRevisedBy : cardViewWrittenBy;
  return (
    <article className="card-message" data-who={who}>
      <header>
        <span className="card-message-who">{voiceWord(who)}</span>
        {through !== undefined && <span data-through>{through}</span>}
        <time dateTime={new Date(at).toISOString()}>{formatTime(at)}</time>
      </header>
      {contributor && contributor.actor !== card.author && (
        <p className="card-thread-line">{writtenBy({ who: contributor.label })}</p>
      )}
      {clarification && <p className="card-thread-line">{cardViewAfterClose()}</p>}
      {text !== '' && (
        <p className="card-message-text" dir="auto">
          {lineWords(message)}
        </p>
      )}
      {notes.length > 0 && (
        <div className="card-message-notes">
          <NoteChips cardId={card.id} notes={notes} />
        </div>
      )}
      {settings.length > 0 && <ReplySettings settings={settings} />}
      {revision && <RevisionLinks revision={revision} onTarget={onTarget} />}
    </article>
  );
}

interface RevisionLinksProps extends Pick<ThreadMessageProps, 'onTarget'> {
  readonly revision: CardRevisionLinks;
}

/** Ways to what a revision changed. */
function RevisionLinks({ revision: { targets, removed }, onTarget }: RevisionLinksProps) {
  // Belongs to this one message, so unfolding its links leaves those of other messages as they
  // are.
  const [isWhole, setWhole] = useState(false);
  // With 6 targets, 2 are folded and the button offers them; with 3 the result is -1 and there is
  // no button.
  const folded = targets.length - LINKS_SHOWN;
  // A revision that only removed parts has no targets but still gets its count, so both must be
  // zero for this line.
  if (targets.length === 0 && removed === 0) return <p className="card-thread-line">{cardViewNoLinks()}</p>;
  return (
    <div className="card-message-links">
      {(isWhole ? targets : targets.slice(0, LINKS_SHOWN)).map((target) => (
        <button
          key={`${target.region}${target.start}${target.label}`}
          type="button"
          onClick={() => onTarget(target)}
        >
          {target.label}
        </button>
      ))}
      {removed > 0 && <span>{cardPartsRemoved({ count: removed })}</span>}
      {folded > 0 && (
        <button type="button" aria-expanded={isWhole} onClick={() => setWhole(!isWhole)}>
          {isWhole ? cardViewFewerLinks() : cardViewMoreLinks({ count: folded })}
        </button>
      )}
    </div>
  );
}
