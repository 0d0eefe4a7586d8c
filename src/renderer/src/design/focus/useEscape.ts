import { useEffect, useRef } from 'react';

/** Hears Escape in the whole document, unless something took it. `leave` answers whether there was anything to leave. */
export function useEscape(leave: () => boolean): void {
  const newest = useRef(leave);
  newest.current = leave;
  useEffect(() => {
    const hear = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return;
      if (newest.current()) event.preventDefault();
    };
    document.addEventListener('keydown', hear);
    return () => document.removeEventListener('keydown', hear);
  }, []);
}
