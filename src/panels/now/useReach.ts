import { focusWithRing } from '@ambrovex/ui';
import { type RefObject, useEffect, useState } from 'react';

/** The window gives the keyboard at once, or not at all. */
const WAIT_MS = 1_000;

/** Leads the keyboard to a part of an element, once that is drawn and the window has given the panel the keyboard. */
export function useReach(within: RefObject<HTMLElement | null>): (selector: string) => void {
  const [asked, ask] = useState<{ readonly selector: string }>();
  useEffect(() => {
    if (!asked) return;
    const take = () => {
      const part = within.current?.querySelector<HTMLElement>(asked.selector);
      if (!part) return;
      focusWithRing(part);
      if (part instanceof HTMLInputElement) part.select();
    };
    if (document.hasFocus()) return take();
    const late = new AbortController();
    const signal = AbortSignal.any([late.signal, AbortSignal.timeout(WAIT_MS)]);
    addEventListener('focus', take, { once: true, signal });
    return () => late.abort();
  }, [asked, within]);
  return (selector) => ask({ selector });
}
