import { type RefObject, useEffect, useRef, useState } from 'react';
import { prefersReducedMotion } from '../../character/reducedMotion.ts';

/** How the viewer comes and goes: `shown` once it may be seen, `leaving` while it fades. */
export interface ViewerFade {
  readonly shown: boolean;
  readonly leaving: boolean;
  readonly open: () => void;
  /** Fades the viewer, and then runs the callback, once. */
  readonly close: () => void;
}

export function useViewerFade(dialog: RefObject<HTMLElement | null>, onClose: () => void): ViewerFade {
  const [phase, setPhase] = useState<'closed' | 'shown' | 'leaving'>('closed');
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  return {
    shown: phase === 'shown',
    leaving: phase === 'leaving',
    open() {
      // Only what has been laid out moves to its next look.
      if (!prefersReducedMotion()) dialog.current?.getBoundingClientRect();
      setPhase('shown');
    },
    close() {
      if (timer.current !== undefined) return;
      const fade = dialog.current && !prefersReducedMotion() ? transitionOf(dialog.current) : 0;
      if (fade === 0) return onClose();
      setPhase('leaving');
      // An animation's end is no clock that every window can count on.
      timer.current = setTimeout(onClose, fade);
    },
  };
}

/** In milliseconds. */
function transitionOf(element: Element): number {
  const seconds = Number.parseFloat(getComputedStyle(element).transitionDuration);
  return Number.isFinite(seconds) ? seconds * 1000 : 0;
}
