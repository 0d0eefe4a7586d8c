import { useEffect, useState } from 'react';

/** Ages are told in minutes. */
const PERIOD_MS = 20_000;

/** The time, kept fresh enough for ages in minutes. */
export function useNow(): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), PERIOD_MS);
    return () => clearInterval(timer);
  }, []);
  return now;
}
