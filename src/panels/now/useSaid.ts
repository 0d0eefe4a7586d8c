import { useEffect, useState } from 'react';

const SAID_MS = 8_000;

/** Something that the list says for a while, such as why it did nothing. */
export function useSaid(): readonly [said: string | undefined, say: (words: string | undefined) => void] {
  const [said, say] = useState<string>();
  useEffect(() => {
    if (said === undefined) return;
    const timer = setTimeout(() => say(undefined), SAID_MS);
    return () => clearTimeout(timer);
  }, [said]);
  return [said, say];
}
