import { useEffect, useState } from 'react';

/** A window that is never idle gets what waits by then. */
const LATEST_MS = 1500;

/** Whether the window has been painted once, with time left over: what is only pretty waits for that. */
export function useHasPainted(): boolean {
  const [hasPainted, setHasPainted] = useState(false);
  useEffect(() => {
    let idle = 0;
    // A browser may be idle before its first frame as well.
    const frame = requestAnimationFrame(() => {
      idle = requestIdleCallback(() => setHasPainted(true), { timeout: LATEST_MS });
    });
    return () => {
      cancelAnimationFrame(frame);
      cancelIdleCallback(idle);
    };
  }, []);
  return hasPainted;
}
