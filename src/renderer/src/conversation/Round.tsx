/*
 * Draws a single round, the captain's side first and the answer below it. A message goes through
 * Message and the two card kinds through CardAct, which share CaptainSide for the time and the
 * asides. replyOf turns the round, its place and the busy state into what Answer draws, or into
 * undefined for no answer at all. The only thing remembered between draws is the ref in Answer.
 */
import { type ReactNode, useRef } from 'react';
import { formatTime } from '../../../shared/i18n/language.ts';
import {
  conversationChose,
  conversationCrewmate,
  conversationEdited,
  conversationReplied,
  conversationReverted,
} from '../../../shared/i18n/messages.ts';
import type { ConversationRound } from '../../../shared/records/conversation.ts';
import { throughWords } from '../../../shared/words/throughWords.ts';
import { Disclosure } from '../design/index.ts';
import { AnswerWords } from './answer/AnswerWords.tsx';
import { CardTile } from './CardTile.tsx';
import { RoundMark } from './RoundMark.tsx';
import { captainWords, type RoundReply, replyOf } from './roundWords.ts';

/**
 * Narrows the union by kind, so Message can read replaced and takenBack without a check. Given
 * 'choice' | 'reply' it keeps both, and CardAct tells them apart by kind.
 */
type RoundOf<Kind extends ConversationRound['kind']> = Extract<ConversationRound, { readonly kind: Kind }>;

export interface RoundProps {
  readonly roundKey: string;
  readonly round: ConversationRound;
  readonly isNewest: boolean;
  /** The steerwright works. */
  readonly busy: boolean;
  /** The page was opened at this round, which shows it for a moment. */
  readonly isOpenedAt: boolean;
}

/** One round of the conversation with everything that was said in it. */
export function Round({ roundKey, round, isNewest, busy, isOpenedAt }: RoundProps) {
  // usePlace finds a round by data-round, so the key must stay on this element. A false isOpenedAt
  // becomes undefined because React would otherwise write data-opened-at="false", which an
  // attribute selector still matches.
  return (
    <article className="conversation-round" data-round={roundKey} data-opened-at={isOpenedAt || undefined}>
      {round.kind === 'message' ? <Message round={round} /> : <CardAct round={round} />}
      <Answer
        reply={replyOf(round, isNewest, busy)}
        isWorking={busy && isNewest}
        isCrewmate={round.kind === 'reply'}
      />
    </article>
  );
}

/**
 * An earlier wording is compared with undefined, so even an empty one gets its disclosure. Asides
 * that do not apply are passed on as falsy values for CaptainSide to drop.
 */
function Message({ round }: { readonly round: RoundOf<'message'> }) {
  const through = throughWords(round);
  return (
    <>
      {round.card && <CardTile card={round.card} />}
      <CaptainSide at={round.at} asides={[round.takenBack && conversationReverted(), through]}>
        <Bubble look={round.takenBack && 'taken-back'}>{captainWords(round)}</Bubble>
      </CaptainSide>
      {round.replaced !== undefined && (
        <div className="conversation-edited">
          <Disclosure label={conversationEdited()}>
            <Bubble look="earlier">{captainWords({ you: round.replaced })}</Bubble>
          </Disclosure>
        </div>
      )}
    </>
  );
}

/**
 * A choice names the picked label, and words written along with it follow in a bubble. That second
 * CaptainSide gets no time, so the time stands once, beside the act. A reply has its words within
 * the act already.
 */
function CardAct({ round }: { readonly round: RoundOf<'choice' | 'reply'> }) {
  const { card, at } = round;
  return (
    <>
      <CardTile card={card} />
      <CaptainSide at={at}>
        <p className="conversation-act">
          {round.kind === 'choice'
            ? conversationChose({ label: round.label })
            : conversationReplied({ words: round.you })}
        </p>
      </CaptainSide>
      {round.kind === 'choice' && round.you && (
        <CaptainSide>
          <Bubble>{round.you}</Bubble>
        </CaptainSide>
      )}
    </>
  );
}

/** The captain's words as they were written, whichever way those run. */
function Bubble({
  look,
  children,
}: {
  readonly look?: 'taken-back' | 'earlier' | undefined;
  readonly children: string;
}) {
  return (
    <div className="conversation-bubble" data-look={look}>
      <p dir="auto">{children}</p>
    </div>
  );
}

interface CaptainSideProps {
  /**
   * Left out or 0 means that no time is shown.
   */
  readonly at?: number;
  /**
   * Falsy entries are skipped, so callers can write a condition before the words. The words are
   * also the React key, so those of one round must differ.
   */
  readonly asides?: readonly (string | false | undefined)[];
  readonly children: ReactNode;
}

/** What the captain said or did, with its time and whatever else is to know of it beside it. */
function CaptainSide({ at = 0, asides = [], children }: CaptainSideProps) {
  return (
    <div className="conversation-captain">
      <span className="conversation-aside">
        {asides.map((words) => words && <span key={words}>{words}</span>)}
        {at > 0 && <time dateTime={new Date(at).toISOString()}>{formatTime(at)}</time>}
      </span>
      {children}
    </div>
  );
}

interface AnswerProps {
  readonly reply: RoundReply | undefined;
  /**
   * Turns the mark even when the newest round already has words, as long as the steerwright is
   * busy.
   */
  readonly isWorking: boolean;
  readonly isCrewmate: boolean;
}

function Answer({ reply, isWorking, isCrewmate }: AnswerProps) {
  // An answer that comes while the page is read comes in; one that was there stands.
  const wasAwaited = useRef(false);
  // Stands below the hook, so the hooks stay the same when a reply first turns up.
  if (!reply) return null;
  const { state, words } = reply;
  // Set while drawing, so the draw that brings the answer already sees it. Going from 'working' to
  // 'reply' changes the key, and the new element carries data-arrives; a round first drawn with
  // its reply leaves the ref false and gets no such attribute.
  if (state === 'working') wasAwaited.current = true;
  return (
    <div className="conversation-answer" data-state={state}>
      {isCrewmate ? (
        <span className="conversation-aside">{conversationCrewmate()}</span>
      ) : (
        <RoundMark isWorking={isWorking || state === 'working'} />
      )}
      <div key={state} className="conversation-words" data-arrives={wasAwaited.current || undefined}>
        {state === 'reply' ? <AnswerWords text={words} /> : <p dir="auto">{words}</p>}
      </div>
    </div>
  );
}
