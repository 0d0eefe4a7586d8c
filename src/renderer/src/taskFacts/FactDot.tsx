/*
 * Draws a state's entry in `FACT_DOT` as a small svg hidden from screen readers, so the words
 * beside it have to carry the meaning.
 */
import { FACT_DOT } from '../../../shared/taskWords/factDot.ts';
import type { FactDotState } from '../../../shared/taskWords/taskFacts.ts';

export function FactDot({ state }: { readonly state: FactDotState }) {
  // An entry with `ring` is drawn hollow; any other must bring `disc` and `mark`.
  const shape = FACT_DOT[state];
  return (
    <svg
      className="fact-dot"
      width="10"
      height="10"
      viewBox="0 0 10 10"
      aria-hidden="true"
      data-fact-dot={state}
    >
      {'ring' in shape ? (
        <circle cx="5" cy="5" r="4" fill="none" stroke={shape.ring} strokeWidth="1.5" />
      ) : (
        <>
          <circle cx="5" cy="5" r="4.5" fill={shape.disc} />
          <path d={shape.mark} fill="none" stroke="var(--bg-2)" strokeWidth="1.4" strokeLinecap="round" />
        </>
      )}
    </svg>
  );
}
