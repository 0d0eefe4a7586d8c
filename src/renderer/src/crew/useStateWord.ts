/*
 * Looks at the painted frame five times a second and lets `stepStateWord` decide which word stands
 * under whom. The running state stays inside the effect, and only its view goes to React. Words
 * that were taught are noted in the store; once the store knows both, the interval ends and the
 * view is cleared.
 */
import { type RefObject, useEffect, useRef, useState } from 'react';
import type { OrbitFrame } from '../../../shared/stage/orbitFrame.ts';
import { NO_STATE_WORD, type StateWordView, stepStateWord } from '../../../shared/stage/stateWord.ts';
import { prefersReducedMotion } from '../character/reducedMotion.ts';
import { shellStore, useShellStore } from '../state/shell.ts';

const STEP_MS = 200;

/** The word that teaches the captain what the crew's colours mean, and under whom it stands. */
export function useStateWord(
  painted: Readonly<RefObject<OrbitFrame | undefined>>,
  isInteractive: boolean,
  summaryOf: string | undefined,
): StateWordView | null {
  const [view, setView] = useState<StateWordView | null>(null);
  // Nothing is taught before it is known what was.
  const knowsWorking = useShellStore(({ firstRun }) => firstRun === null || firstRun.workingWordAt !== null);
  const knowsIdle = useShellStore(({ firstRun }) => firstRun === null || firstRun.idleWordAt !== null);
  // One unknown word is enough to keep the interval going. A `firstRun` of null makes both count
  // as known, so nothing runs.
  const isLive = !knowsWorking || !knowsIdle;
  const latest = useRef({ isInteractive, summaryOf, knowsWorking, knowsIdle });
  // The interval reads its input here at each step. Were these values dependencies instead, each
  // change of `summaryOf` would restart the effect and throw `state` away.
  latest.current = { isInteractive, summaryOf, knowsWorking, knowsIdle };

  useEffect(() => {
    if (!isLive) return;
    let state = NO_STATE_WORD;
    const steps = setInterval(() => {
      const { isInteractive, summaryOf, knowsWorking, knowsIdle } = latest.current;
      // The frame is read from its ref because painting it draws no component anew. Before the
      // first frame the crew is simply empty.
      const step = stepStateWord(state, {
        now: performance.now(),
        crew: painted.current?.crew ?? [],
        taught: { working: knowsWorking, idle: knowsIdle },
        isVisible: isInteractive && !document.hidden,
        summaryOf,
        prefersReducedMotion: prefersReducedMotion(),
      });
      // React draws nothing anew for a view that is the same.
      state = step.state;
      setView(state.view);
      if (step.taught) void shellStore.getState().noteCrewWord(step.taught);
    }, STEP_MS);
    return () => {
      clearInterval(steps);
      // Without this the last word would stay on screen after the steps have ended.
      setView(null);
    };
  }, [isLive, painted]);
  return view;
}
