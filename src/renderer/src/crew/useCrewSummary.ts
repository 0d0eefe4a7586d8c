/*
 * Decides whose summary is on show while the pointer goes from one crewmate to another or to none.
 * Each change of `pointed` asks `summaryStep` what to do, and the effect then shows, waits, keeps,
 * fades or removes. Its cleanup cancels the pending timer, so a crewmate merely passed over never
 * opens.
 */
import { useEffect, useRef, useState } from 'react';
import { CREW_HOVER } from '../../../shared/stage/orbit/crewHover.ts';
import { summaryStep } from '../../../shared/stage/summaryStep.ts';
import { motionToken } from '../design/index.ts';
import { takeEscape } from '../frameRealm/escapeInFrame.ts';

export interface ShownSummary {
  /** The crewmate's. */
  readonly id: string;
  readonly isLeaving: boolean;
}

/** Whose summary shows while somebody is pointed at. Escape closes it before anything else hears the key. */
export function useCrewSummary(pointed: string | undefined, onDismiss: () => void): ShownSummary | undefined {
  const [shown, setShown] = useState<ShownSummary>();
  // Minus infinity makes the time since the last summary infinite at first, so none counts as just
  // gone.
  const goneAt = useRef(Number.NEGATIVE_INFINITY);
  // A summary that is fading counts as closed, both for the next step and for Escape.
  const open = shown && !shown.isLeaving ? shown.id : undefined;
  const latest = useRef({ open, onDismiss });
  // Refreshed at each drawing, so the effects read current values without depending on them. With
  // `open` as a dependency, the first effect would run again after its own `show`.
  latest.current = { open, onDismiss };

  useEffect(() => {
    const root = document.documentElement;
    const step = summaryStep({
      shown: latest.current.open,
      pointed,
      sinceGoneMs: performance.now() - goneAt.current,
      moves: motionToken(root, '--dur-quick') > 0,
    });
    if (step === 'keep') return;
    if (pointed !== undefined) {
      const show = () => setShown({ id: pointed, isLeaving: false });
      if (step === 'show') return show();
      const dwell = setTimeout(show, CREW_HOVER.dwellMs);
      return () => clearTimeout(dwell);
    }
    goneAt.current = performance.now();
    if (step === 'gone') return setShown(undefined);
    setShown((last) => last && { ...last, isLeaving: true });
    const gone = setTimeout(() => setShown(undefined), motionToken(root, '--dur-summary-out'));
    return () => clearTimeout(gone);
  }, [pointed]);

  useEffect(() => {
    if (open === undefined) return;
    // The return value of `takeEscape` is handed to React as the cleanup, which runs when another
    // summary opens or this one closes.
    return takeEscape(() => {
      latest.current.onDismiss();
      return true;
    });
  }, [open]);
  return shown;
}
