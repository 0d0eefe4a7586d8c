/*
 * Gives a component the latest value or error of a subscribed read, and subscribes anew when the
 * reads, the name or the arguments change.
 */
import { useEffect, useState } from 'react';
import { errorWords } from '../../../../shared/common/errorWords.ts';
import type { HeldRead, PanelKit } from '../../../../shared/panels/contract.ts';
import type { ReadName, ReadResult } from '../../../../shared/reads/readCatalog.ts';

export const useRead: PanelKit['useRead'] = (reads, name, args) => {
  const [held, setHeld] = useState<HeldRead<ReadResult<typeof name>>>({});
  // Compared as text, so an equal object made afresh on each render doesn't restart the
  // subscription.
  const asked = JSON.stringify(args ?? {});
  useEffect(() => {
    setHeld({});
    try {
      return reads.subscribe(name as ReadName, JSON.parse(asked), {
        onValue: (value) => setHeld({ value: Object(value) }),
        // The last value stays beside the error.
        onError: (error) => setHeld((before) => ({ ...before, error })),
      });
    } catch (error) {
      const message = errorWords(error);
      setHeld({ error: { code: 'read_not_declared', message } });
    }
  }, [reads, name, asked]);
  return held;
};
