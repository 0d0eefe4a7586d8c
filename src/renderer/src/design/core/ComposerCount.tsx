/*
 * Shows a message's length against its limit and tells assistive technology the same in a separate
 * live region. Both take their band from composerBand: with a max of 1000, nothing shows below
 * 900, 900 to 1000 is near, and 1001 is over.
 */
import { useEffect, useRef, useState } from 'react';
import { formatNumber } from '../../../../shared/i18n/language.ts';
import { designMessageLength, designMessageTooLong } from '../../../../shared/i18n/messages.ts';
import { type ComposerBand, composerBand } from './composerBand.ts';
import './controls.css';

interface CountProps {
  readonly length: number;
  readonly max: number;
}

/** How long a message is, once that begins to matter. */
export function ComposerCount({ length, max }: CountProps) {
  const band = composerBand(length, max);
  if (band === 'none') return null;
  return (
    <span
      aria-hidden="true"
      data-composer-count={band}
      style={{
        flex: 'none',
        fontFamily: 'var(--font-mono)',
        fontSize: 'var(--text-xs)',
        color: band === 'over' ? 'var(--warn)' : 'var(--fg-3)',
      }}
    >
      {countWords(length, max)}
    </span>
  );
}

/** Says to assistive technology when a message comes near its limit or passes it, and not on each key between. */
export function ComposerCountAnnouncer({ length, max }: CountProps) {
  const band = composerBand(length, max);
  // The effect reads the length through this ref, which keeps length out of its dependencies.
  // Listed there, it would change the live region's words on each key within a band.
  const latest = useRef(length);
  latest.current = length;
  const [words, setWords] = useState('');
  useEffect(() => setWords(announcement(band, latest.current, max)), [band, max]);
  // The region stays mounted while empty, because screen readers announce changes to a live region
  // that is already there.
  return (
    <span className="kit-unseen" role="status" aria-live="polite">
      {words}
    </span>
  );
}

function announcement(band: ComposerBand, length: number, max: number): string {
  if (band === 'none') return '';
  return band === 'over' ? designMessageTooLong({ max: formatNumber(max) }) : countWords(length, max);
}

function countWords(length: number, max: number): string {
  return designMessageLength({ length: formatNumber(length), max: formatNumber(max) });
}
