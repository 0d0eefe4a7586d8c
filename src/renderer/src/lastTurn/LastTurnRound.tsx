import { useMemo } from 'react';
import { conversationReverted } from '../../../shared/i18n/messages.ts';
import type { ConversationRound } from '../../../shared/records/conversation.ts';
import { throughWords } from '../../../shared/words/throughWords.ts';
import { CardGlyph } from '../conversation/CardGlyph.tsx';
import { RoundMark } from '../conversation/RoundMark.tsx';
import { captainWords, type RoundReply } from '../conversation/roundWords.ts';
import { useRestWords } from '../design/index.ts';
import { RevertControl } from './RevertControl.tsx';
import { useLeaving } from './useLeaving.ts';
import { useWholeWords } from './useWholeWords.ts';

type RoundOf<Kind extends ConversationRound['kind']> = Extract<ConversationRound, { readonly kind: Kind }>;

export interface LastTurnRoundProps {
  readonly round: ConversationRound;
  readonly reply: RoundReply | undefined;
  /** The steerwright works, and this is the newest round. */
  readonly busy: boolean;
  readonly older: boolean;
  /** An older round dissolves in its place once its reading time is over. */
  readonly fading: boolean;
  readonly leaving: boolean;
  /** The captain has yet to look at it. */
  readonly quiet: boolean;
  /** How far above the strip's foot it stands, in pixels. */
  readonly lift: number;
  readonly onOpen: () => void;
  readonly onLookedAt: () => void;
  readonly onFaded: () => void;
}

/** One round of the strip. A press anywhere on it opens the conversation there; its one button does so for the keyboard. */
export function LastTurnRound(props: LastTurnRoundProps) {
  const { round, reply, busy, older, fading, leaving, quiet, lift, onOpen, onLookedAt, onFaded } = props;
  const opens = reply?.state !== 'working';
  return (
    // biome-ignore lint/a11y: the button in it takes the press of a key.
    <div
      className="last-turn-round"
      data-state={reply?.state}
      data-older={older || undefined}
      data-fading={fading || undefined}
      data-leaving={leaving || undefined}
      data-quiet={quiet || undefined}
      data-opens={opens || undefined}
      style={{ '--lift': `${lift}px` }}
      onClick={opens ? onOpen : undefined}
      onPointerEnter={onLookedAt}
      onFocus={onLookedAt}
      onAnimationEnd={({ animationName }) => animationName === 'last-turn-dissolve' && onFaded()}
    >
      {round.kind === 'message' ? (
        <>
          <MessageWords round={round} older={older} />
          <Reply reply={reply} busy={busy} />
        </>
      ) : (
        <CardAct round={round} busy={busy} />
      )}
    </div>
  );
}

function MessageWords({ round, older }: { readonly round: RoundOf<'message'>; readonly older: boolean }) {
  const words = captainWords(round);
  const { line, shown } = useWholeWords<HTMLDivElement>(words);
  const through = throughWords(round);
  return (
    <div ref={line} className="last-turn-captain">
      {round.card && (
        <span className="last-turn-card">
          <CardName title={round.card.title} />
        </span>
      )}
      {round.takenBack && <span className="last-turn-aside">{conversationReverted()}</span>}
      {through && <span className="last-turn-aside">{through}</span>}
      {!older && <RevertControl askId={round.askId} />}
      <span className="last-turn-bubble" data-taken-back={round.takenBack} title={words} dir="auto">
        {shown}
      </span>
    </div>
  );
}

/** What the captain did on a card: the card's name, and the button's label or the words. */
function CardAct({ round, busy }: { readonly round: RoundOf<'choice' | 'reply'>; readonly busy: boolean }) {
  const words = round.kind === 'choice' ? round.label : round.you;
  const { line, shown } = useWholeWords<HTMLDivElement>(words);
  return (
    <div ref={line} className="last-turn-captain">
      {busy && <RoundMark isWorking />}
      <button type="button" className="last-turn-card">
        <CardName title={round.card.title} />
      </button>
      <span className="last-turn-bubble" data-outlined title={words} dir="auto">
        {shown}
      </span>
    </div>
  );
}

function CardName({ title }: { readonly title: string }) {
  return (
    <>
      <CardGlyph />
      <span className="last-turn-card-title" dir="auto">
        {title}
      </span>
    </>
  );
}

/** The working words leave as the reply comes in; the line keeps its room without either. */
function Reply({ reply, busy }: { readonly reply: RoundReply | undefined; readonly busy: boolean }) {
  const { state, line: words } = reply ?? {};
  const lines = useMemo(
    () =>
      state && words !== undefined ? [{ key: state === 'working' ? state : 'reply', state, words }] : [],
    [state, words],
  );
  const drawn = useLeaving(lines, '--dur-fast');
  return (
    <div className="last-turn-answer">
      {state && <RoundMark isWorking={busy || state === 'working'} />}
      <div className="last-turn-answer-lines">
        {drawn.map(({ key, leaving, ...line }) => (
          <div key={key} className="last-turn-answer-line" data-leaving={leaving || undefined}>
            {line.state === 'working' ? (
              <span className="last-turn-working" title={line.words}>
                {line.words}
              </span>
            ) : (
              <ReplyLine words={line.words} />
            )}
          </div>
        ))}
      </div>
    </div>
  );
}

function ReplyLine({ words }: { readonly words: string }) {
  const { line, shown, isCut } = useWholeWords<HTMLDivElement>(words);
  const { trigger, words: whole } = useRestWords<HTMLButtonElement>(isCut ? words : undefined, {
    isName: true,
  });
  return (
    <>
      <div ref={line} className="last-turn-reply-line">
        <button
          type="button"
          className="last-turn-reply"
          aria-label={isCut ? words : undefined}
          dir="auto"
          {...trigger}
        >
          {shown}
        </button>
      </div>
      {whole}
    </>
  );
}
