import { useState } from 'react';
import { failureWords } from '../common/failureWords.ts';

/** One request of the person's at a time, and why the last one was refused. What it changed comes with the home's push. */
export function useRequest() {
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const run = async (request: () => Promise<unknown>): Promise<boolean> => {
    setBusy(true);
    setError(null);
    try {
      await request();
      return true;
    } catch (problem) {
      setError(failureWords(problem));
      return false;
    } finally {
      setBusy(false);
    }
  };
  return { isBusy, error, run };
}
