import type { FactDotState } from '../../../shared/taskWords/taskFacts.ts';

type Shape = { readonly ring: string } | { readonly disc: string; readonly mark: string };

/** How each state looks: still open as a ring, decided as a disc with its mark. */
const FACT_DOT: Readonly<Record<FactDotState, Shape>> = {
  ok: { disc: 'var(--ok)', mark: 'M2.9 5.2 4.4 6.6 7.1 3.6' },
  warn: { disc: 'var(--warn)', mark: 'M5 2.6v2.9M5 7.1v.2' },
  failed: { disc: 'var(--danger)', mark: 'M3.4 3.4l3.2 3.2M6.6 3.4 3.4 6.6' },
  running: { ring: 'var(--accent)' },
  idle: { ring: 'var(--idle)' },
};

export function FactDot({ state }: { readonly state: FactDotState }) {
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
