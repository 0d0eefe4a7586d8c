import type { PanelReads } from '@ambrovex/contracts';
import { useEffect, useState } from 'react';
import type { PanelTaskRow } from '../../taskBoard.ts';

const NONE: readonly PanelTaskRow[] = [];
/** Nothing is searched for while the captain still types. */
const TYPED_MS = 200;

/** Closed work that the board no longer holds and that the words find. What was found before stays until more is known. */
export function useOlderWork(reads: PanelReads, query: string): readonly PanelTaskRow[] {
  const [older, setOlder] = useState(NONE);
  const words = query.trim();
  useEffect(() => {
    if (words === '') {
      setOlder(NONE);
      return;
    }
    let end = () => {};
    const timer = setTimeout(() => {
      end = reads.subscribe('tasks.search', { words }, { onValue: setOlder });
    }, TYPED_MS);
    return () => {
      clearTimeout(timer);
      end();
    };
  }, [reads, words]);
  return older;
}
