import { Fragment, type RefObject, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import {
  conversationEarlier,
  conversationFallback,
  conversationNewAnswer,
  conversationNothing,
} from '../../../shared/i18n/messages.ts';
import type { DrawnRound } from '../../../shared/stripRounds.ts';
import { Button } from '../design/index.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { dayWords } from './dayWords.ts';
import { Round } from './Round.tsx';
import { type Conversation, READ_AHEAD_PX } from './useConversation.ts';

/** Whoever is no further from the newest round reads it. */
const FOOT_PX = 40;

/** Every round, the oldest first. `at` is the key of the round that the page was opened at. */
export function ConversationRounds({
  conversation,
  at,
}: {
  readonly conversation: Conversation;
  readonly at: string | undefined;
}) {
  const { rounds, isRead, more, fallback, readOlder } = conversation;
  const busy = useShellStore((state) => state.steerwrightBusy);
  const scroller = useRef<HTMLDivElement>(null);
  // Whoever comes back to the page stays where they were.
  const openedAt = useMemo(() => (shellStore.getState().keptConversationVisit() ? undefined : at), [at]);
  const foot = useShellStore((state) => state.conversationFoot);
  usePlace(scroller, openedAt, isRead, foot);
  useKeptVisit(scroller, conversation);

  const [isAtFoot, setAtFoot] = useState(true);
  const isAnswerBelow = useAnswerBelow(rounds, isAtFoot);

  const readAhead = () => {
    const { scrollHeight = 0, clientHeight = 0, scrollTop = 0 } = scroller.current ?? {};
    // The page counts its place from its foot upwards, below zero.
    if (more && scrollHeight - clientHeight + scrollTop < READ_AHEAD_PX) readOlder();
  };
  useEffect(readAhead);

  const today = Date.now();
  const days = rounds.map(({ round }) => dayWords(round.at, today));
  return (
    <>
      <div
        ref={scroller}
        className="conversation-scroller"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached by the keyboard.
        tabIndex={0}
        data-card-body
        onScroll={({ currentTarget }) => {
          setAtFoot(currentTarget.scrollTop > -FOOT_PX);
          readAhead();
        }}
      >
        <div className="conversation-rounds">
          {fallback && <p className="conversation-notice">{conversationFallback()}</p>}
          {more && <p className="conversation-notice">{conversationEarlier()}</p>}
          {isRead && rounds.length === 0 && <p className="conversation-notice">{conversationNothing()}</p>}
          {rounds.map(({ key, round }, place) => (
            <Fragment key={key}>
              {round.at > 0 && days[place] !== days[place - 1] && (
                <h3 className="conversation-day">{days[place]}</h3>
              )}
              <Round
                roundKey={key}
                round={round}
                isNewest={place === rounds.length - 1}
                busy={busy}
                isOpenedAt={key === openedAt}
              />
            </Fragment>
          ))}
        </div>
      </div>
      {isAnswerBelow && (
        <div className="conversation-newer">
          <Button
            size="sm"
            onClick={() => {
              scroller.current?.scrollTo({ top: 0 });
              scroller.current?.focus();
            }}
          >
            {conversationNewAnswer()}
          </Button>
        </div>
      )}
    </>
  );
}

/** Whether an answer has come below what is read. */
function useAnswerBelow(rounds: readonly DrawnRound[], isAtFoot: boolean): boolean {
  const answered = rounds.findLast(({ round }) => round.kind !== 'choice' && round.reply)?.key;
  const [seen, setSeen] = useState(answered);
  if (isAtFoot && seen !== answered) setSeen(answered);
  return !isAtFoot && seen !== answered;
}

/** Begins at the round that the page was opened at, or where the last visit was; else at the foot. */
function usePlace(
  scroller: RefObject<HTMLElement | null>,
  at: string | undefined,
  isRead: boolean,
  foot: number,
): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new value leads to the foot once more.
  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element || !isRead) return;
    const { fromFoot = 0 } = shellStore.getState().keptConversationVisit() ?? {};
    const place = () => {
      const round = at !== undefined && element.querySelector(`[data-round="${CSS.escape(at)}"]`);
      element.scrollTop = round ? element.scrollTop + offCentre(round, element) : -fromFoot;
    };
    place();
    // The stage eases a card to its height: the place holds until the reader does anything.
    const sizes = new ResizeObserver(place);
    sizes.observe(element);
    const reader = new AbortController();
    for (const touch of ['keydown', 'pointerdown', 'wheel']) {
      addEventListener(touch, () => sizes.disconnect(), {
        capture: true,
        passive: true,
        signal: reader.signal,
      });
    }
    return () => {
      sizes.disconnect();
      reader.abort();
    };
  }, [scroller, at, isRead, foot]);
}

function offCentre(round: Element, room: Element): number {
  const middleOf = (element: Element) => {
    const { top, height } = element.getBoundingClientRect();
    return top + height / 2;
  };
  return (middleOf(round) - middleOf(room)) / room.currentCSSZoom;
}

/** Keeps what was read and where the page was while another entry is shown. */
function useKeptVisit(scroller: RefObject<HTMLElement | null>, conversation: Conversation): void {
  const latest = useRef(conversation);
  latest.current = conversation;
  useLayoutEffect(() => {
    const element = scroller.current;
    return () => {
      const { records, keepConversationVisit } = shellStore.getState();
      if (!element || !records.some(({ held }) => held === 'conversation')) return;
      const { loaded, fallback } = latest.current;
      const fromFoot = -element.scrollTop;
      keepConversationVisit({
        rounds: loaded?.rounds ?? [],
        more: loaded?.more ?? false,
        fallback,
        atFoot: fromFoot < 1,
        fromFoot,
      });
    };
  }, [scroller]);
}
