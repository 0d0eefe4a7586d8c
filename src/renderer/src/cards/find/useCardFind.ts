import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { late, useLate } from '../../common/late.ts';

const CARD_FIND = late(async () => (await import('./CardFind.tsx')).CardFind);

/** Whether a card's find field is open, and the way of the focus into it and back. */
export function useCardFind(isShown: boolean) {
  const [isWanted, setWanted] = useState(false);
  const isOpen = isWanted && isShown;
  const CardFind = useLate(CARD_FIND, isOpen);
  const glass = useRef<HTMLButtonElement>(null);
  const back = useRef<Element | 'glass'>(undefined);
  // A card that comes back later is read anew.
  useEffect(() => {
    if (!isShown) setWanted(false);
  }, [isShown]);
  useLayoutEffect(() => {
    if (isWanted || !back.current) return;
    const target = back.current === 'glass' ? glass.current : back.current;
    back.current = undefined;
    if (target instanceof HTMLElement && isShown) target.focus({ preventScroll: true });
  }, [isWanted, isShown]);
  return {
    CardFind: isOpen ? CardFind : undefined,
    isOpen,
    glass,
    open() {
      const focused = document.activeElement;
      back.current = !focused || focused === document.body || focused === glass.current ? 'glass' : focused;
      setWanted(true);
    },
    close: () => setWanted(false),
  };
}
