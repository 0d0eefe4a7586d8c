import { useEffect, useMemo, useRef, useState } from 'react';
import { newestAnswer } from '../../../shared/common/newestAnswer.ts';
import { type DrawnRound, roundsNow } from '../../../shared/stripRounds.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { followRounds } from './followRounds.ts';
import { liveTurn } from './liveTurn.ts';
import { type LoadedRounds, withNewest, withOlder } from './loadedRounds.ts';

const PAGE_ROUNDS = 30;
/** How near to the earliest round that was read the reader comes before those ahead of it are read. */
export const READ_AHEAD_PX = 800;

export interface Conversation {
  readonly rounds: readonly DrawnRound[];
  /** The first read has ended, one way or the other. */
  readonly isRead: boolean;
  readonly more: boolean;
  /** The home couldn't answer: these are the rounds that the window knows. */
  readonly fallback: boolean;
  readonly readOlder: () => void;
  /** What was read, for the next visit. */
  readonly loaded: LoadedRounds | undefined;
}

/** The conversation as it is now, read page by page from its newest end. */
export function useConversation(): Conversation {
  const [loaded, setLoaded] = useState(keptRounds);
  const [failed, setFailed] = useState(false);
  const isReadingOlder = useRef(false);
  const lastTurn = useShellStore((state) => state.lastTurn);
  const lastTurnSeq = useShellStore((state) => state.lastTurnSeq);
  const outgoing = useShellStore((state) => state.outgoing);

  useEffect(() => {
    const newest = newestAnswer();
    const read = async () => {
      const seq = shellStore.getState().lastTurnSeq;
      const counts = newest.begin();
      const page = await ambrovex.conversation.thread({ limit: PAGE_ROUNDS }).catch(() => undefined);
      if (!counts()) return;
      setFailed(!page);
      if (page) setLoaded((before) => withNewest(before, page, seq));
    };
    void read();
    const end = followRounds(shellStore, read);
    return () => {
      newest.overtake();
      end();
    };
  }, []);

  const readOlder = async () => {
    const before = loaded?.rounds[0]?.id;
    if (!loaded?.more || before === undefined || isReadingOlder.current) return;
    isReadingOlder.current = true;
    const page = await ambrovex.conversation.thread({ limit: PAGE_ROUNDS, before }).catch(() => undefined);
    isReadingOlder.current = false;
    // Rounds that have been read anew meanwhile may begin elsewhere.
    if (page) setLoaded((now) => (now?.rounds[0]?.id === before ? withOlder(now, page) : now));
  };

  const rounds = useMemo(() => {
    const { turn, seq } = liveTurn({ lastTurn, lastTurnSeq, outgoing });
    return roundsNow(turn, seq, loaded ?? null);
  }, [lastTurn, lastTurnSeq, outgoing, loaded]);
  return {
    rounds,
    isRead: loaded !== undefined || failed,
    more: loaded?.more ?? false,
    fallback: failed && !loaded,
    readOlder: () => void readOlder(),
    loaded,
  };
}

function keptRounds(): LoadedRounds | undefined {
  const { keptConversationVisit, lastTurnSeq } = shellStore.getState();
  const visit = keptConversationVisit();
  return visit && !visit.fallback ? { rounds: visit.rounds, more: visit.more, seq: lastTurnSeq } : undefined;
}
