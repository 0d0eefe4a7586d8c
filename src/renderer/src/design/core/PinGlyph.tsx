/**
 * Draws a pin, filled when pinned and outlined when not, in the colour of the text around it. It
 * is hidden from assistive technology, so its button must carry the name and state.
 */
export interface PinGlyphProps {
  readonly pinned: boolean;
  readonly size?: number;
}

/** Says whether something is pinned; the button around it changes that. */
export function PinGlyph({ pinned, size = 14 }: PinGlyphProps) {
  return (
    <svg
      className="kit-glyph"
      data-pin-glyph={pinned ? 'pinned' : 'unpinned'}
      width={size}
      height={size}
      viewBox="0 0 14 14"
      fill={pinned ? 'currentColor' : 'none'}
      stroke="currentColor"
      strokeWidth={1.5}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
    >
      <path d="M4.75 1.5h4.5L8.75 5.5 11 8H3l2.25-2.5z" />
      <path d="M7 8v4.5" />
    </svg>
  );
}
