import type { FactDotState } from './taskFacts.ts';

type Shape = { readonly ring: string } | { readonly disc: string; readonly mark: string };

/** How each state looks: still open as a ring, decided as a disc with its mark. */
export const FACT_DOT: Readonly<Record<FactDotState, Shape>> = {
  ok: { disc: 'var(--ok)', mark: 'M2.9 5.2 4.4 6.6 7.1 3.6' },
  warn: { disc: 'var(--warn)', mark: 'M5 2.6v2.9M5 7.1v.2' },
  failed: { disc: 'var(--danger)', mark: 'M3.4 3.4l3.2 3.2M6.6 3.4 3.4 6.6' },
  running: { ring: 'var(--accent)' },
  idle: { ring: 'var(--idle)' },
};

/** The same mark where a card's markup draws it. */
export function statusDot(state: FactDotState): string {
  const shape = FACT_DOT[state];
  const drawn =
    'ring' in shape
      ? `<circle cx="5" cy="5" r="4" fill="none" stroke="${shape.ring}" stroke-width="1.5"/>`
      : `<circle cx="5" cy="5" r="4.5" fill="${shape.disc}"/><path d="${shape.mark}" fill="none" stroke="var(--bg-2)" stroke-width="1.4" stroke-linecap="round"/>`;
  return `<svg width="10" height="10" viewBox="0 0 10 10" aria-hidden="true" data-fact-dot="${state}">${drawn}</svg>`;
}
