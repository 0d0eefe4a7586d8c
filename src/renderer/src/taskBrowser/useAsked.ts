import { useState } from 'react';
import type { TaskBrowserOutcome } from '../../../shared/channels/browser.ts';

/** One press at a time: whether its answer is out, and why the last came to nothing. `words` say it where the home can't. */
export function useAsked(words: () => string) {
  const [pending, setPending] = useState(false);
  const [told, setTold] = useState<{ readonly text: string; readonly isFailure: boolean }>();
  const ask = async (request: () => Promise<TaskBrowserOutcome>): Promise<boolean> => {
    setPending(true);
    setTold(undefined);
    try {
      const outcome = await request();
      const text = outcome.ok ? outcome.warning : outcome.text;
      if (text !== undefined) setTold({ text, isFailure: !outcome.ok });
      return outcome.ok;
    } catch {
      setTold({ text: words(), isFailure: true });
      return false;
    } finally {
      setPending(false);
    }
  };
  return { ask, pending, failure: told?.text };
}
