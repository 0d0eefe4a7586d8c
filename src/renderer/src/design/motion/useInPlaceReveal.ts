import { useLayoutEffect, useRef } from 'react';

/**
 * Whether a region that opens in place shows its move: each opening after the first drawing does, for as long as the
 * region stays open. Put the answer on the region as `data-in-place-reveal`, "drift" or "fade".
 */
export function useInPlaceReveal(open: boolean): boolean {
  const last = useRef({ open, revealed: false });
  const revealed = open && (!last.current.open || last.current.revealed);
  useLayoutEffect(() => {
    last.current = { open, revealed };
  });
  return revealed;
}
