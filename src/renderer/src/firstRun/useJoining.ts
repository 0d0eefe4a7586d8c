import { useEffect, useState } from 'react';
import { failureWords } from '../common/failureWords.ts';

/**
 * Whether this build can show another computer's steerwright, and else why not. No link is ever empty: a program that can
 * join says so of one, and one that can't refuses to be asked at all.
 */
export function useJoining(): { readonly missing: string | undefined } {
  const [missing, setMissing] = useState<string>();
  useEffect(() => {
    ambrovex.devices.join('').catch((error: unknown) => setMissing(failureWords(error)));
  }, []);
  return { missing };
}
