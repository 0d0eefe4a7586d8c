/*
 * Draws the newest rounds of the conversation as a strip and announces a reply when it comes. The
 * rounds are worked out from the live turn and the page in the shell store; the strip's height,
 * the older round's fade and the rows still on their way out follow from them. The height also
 * goes to the page's root as `--last-turn-lane`, for the layout outside the strip. Presses,
 * pointer moves and ended animations go back to the store as actions.
 */
import { useEffect, useMemo, useState } from 'react';
import { type StripRound, stripRounds } from '../../../shared/stripRounds.ts';
import { liveTurn } from '../conversation/liveTurn.ts';
import { replyOf } from '../conversation/roundWords.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import type { ShellState } from '../state/shellStore.ts';
import { isHeldEntry, shownEntry } from '../state/stack/stack.ts';
import { LastTurnRound } from './LastTurnRound.tsx';
import { useLeaving } from './useLeaving.ts';
import { useLowWindow } from './useLowWindow.ts';
import './LastTurn.css';

const ROUNDS_SHOWN = 2;
const MESSAGE_PX = 44;
const CARD_ACT_PX = 22;
const BETWEEN_PX = 10;
/** The room of a full strip, with the gap between it and the main message. */
export const LAST_TURN_LANE = 2 * MESSAGE_PX + 2 * BETWEEN_PX;

/** The newest two rounds of the conversation, above the main message. */
export function LastTurn() {
  const rounds = useStripRounds();
  const older = useShellStore((state) => state.olderRound);
  const lookedAt = useShellStore((state) => state.lookedAtRound);
  const busy = useShellStore((state) => state.steerwrightBusy);
  const isRepeated = useShellStore(isConversationShown);
  const isCardShown = useShellStore((state) => shownEntry(state) !== undefined);
  const givesWay = useLowWindow() && isCardShown;
  const isAway = isRepeated || givesWay;
  const { readOlderRound, restOnStrip, lookAtRound, hideOlderRound, openConversation } =
    shellStore.getState();

  const newest = rounds.at(-1);
  const olderKey = rounds.find((round) => round.older)?.key ?? null;
  // A fade counts only for the round it was noted for; another older round starts as 'shown'.
  const fade = older && older.key === olderKey ? older.fade : 'shown';
  // Memoized because `useLeaving` tells a change by the array's identity: a new array on every
  // render would make it set state without end.
  const shown = useMemo(
    () => rounds.filter(({ key }) => fade !== 'hidden' || key !== olderKey),
    [rounds, fade, olderKey],
  );
  const drawn = useLeaving(shown, '--dur-fast');
  // Measured from all rounds, a hidden older one included, so the strip and its lane don't shrink
  // when that round goes. Only `--lit-height` follows what is shown.
  const height = heightOf(rounds);
  useEffect(() => readOlderRound(olderKey), [olderKey, readOlderRound]);
  useEffect(() => {
    // Two messages are 44 + 10 + 44 = 98 high, so the lane is 108, the same as `LAST_TURN_LANE`.
    // An empty or inert strip takes no room.
    const lane = height === 0 || isAway ? 0 : height + BETWEEN_PX;
    document.documentElement.style.setProperty('--last-turn-lane', `${lane}px`);
  }, [height, isAway]);

  // Stands below the hooks, which must run in the same order on every render.
  if (!newest) return null;
  return (
    <>
      <div
        className="last-turn"
        data-last-turn={fade}
        inert={isAway}
        style={{ height, '--lit-height': `${heightOf(shown)}px` }}
        onPointerEnter={() => restOnStrip(true)}
        onPointerLeave={() => restOnStrip(false)}
      >
        {drawn.map(({ key, round, leaving }) => {
          const isNewest = key === newest.key;
          return (
            <LastTurnRound
              key={key}
              round={round}
              reply={replyOf(round, isNewest, busy)}
              busy={busy && isNewest}
              older={!isNewest}
              fading={!isNewest && !leaving && fade === 'fading'}
              leaving={leaving}
              quiet={isNewest && lookedAt !== key}
              lift={isNewest ? 0 : heightOf([newest]) + BETWEEN_PX}
              onOpen={() => openConversation(key)}
              onLookedAt={() => lookAtRound(key)}
              onFaded={hideOlderRound}
            />
          );
        })}
      </div>
      <ReplyAnnouncer newest={newest} />
    </>
  );
}

/** Says the newest reply once, when it comes while the window is open. */
function ReplyAnnouncer({ newest }: { readonly newest: StripRound }) {
  const busy = useShellStore((state) => state.steerwrightBusy);
  const [said, setSaid] = useState('');
  const { key } = newest;
  const { state, line: words = '' } = replyOf(newest.round, true, busy) ?? {};
  useEffect(() => {
    if (!state) return;
    // Read at the moment the effect runs, not subscribed to, so noting a round as awaited doesn't
    // run it again.
    const { awaitedRound, awaitReply } = shellStore.getState();
    if (state === 'working') {
      if (awaitedRound !== key) awaitReply(key);
    } else if (awaitedRound === key) {
      // Clearing the awaited round is what keeps the reply from being said twice: if its words
      // change later, the keys no longer match. A reply to a round that wasn't awaited stays
      // silent.
      awaitReply(null);
      setSaid(words);
    }
  }, [key, state, words]);
  return (
    <span className="kit-unseen" role="status" aria-live="polite">
      {said}
    </span>
  );
}

/** The conversation itself shows its newest rounds: the strip would only repeat them. */
function isConversationShown(state: ShellState): boolean {
  const shown = shownEntry(state);
  return shown !== undefined && isHeldEntry(shown) && shown.held === 'conversation';
}

function useStripRounds(): readonly StripRound[] {
  const lastTurn = useShellStore((state) => state.lastTurn);
  const lastTurnSeq = useShellStore((state) => state.lastTurnSeq);
  const outgoing = useShellStore((state) => state.outgoing);
  const page = useShellStore((state) => state.stripPage);
  // Keeps the same array until an input changes, which the memo of `shown` depends on.
  return useMemo(() => {
    const { turn, seq } = liveTurn({ lastTurn, lastTurnSeq, outgoing });
    return stripRounds(turn, seq, page, ROUNDS_SHOWN);
  }, [lastTurn, lastTurnSeq, outgoing, page]);
}

function heightOf(rounds: readonly StripRound[]): number {
  // Gaps count only between rounds: a message and then a card act give 44 + 10 + 22 = 76, and no
  // rounds give 0.
  return rounds.reduce(
    (sum, { round }, place) =>
      sum + (place > 0 ? BETWEEN_PX : 0) + (round.kind === 'message' ? MESSAGE_PX : CARD_ACT_PX),
    0,
  );
}
