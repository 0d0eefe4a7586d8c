/*
 * A set of line icons that share one SVG frame. Glyph sets the size, the stroke and the current
 * text colour, and each icon adds just its paths, drawn on the default grid of 16 units. The frame
 * is hidden from assistive technology, so whatever holds an icon has to supply the name.
 */
import type { ReactNode } from 'react';

interface GlyphProps {
  /** In pixels; 16 when left out. */
  readonly size?: number;
}

/**
 * Size scales the drawing and grid sets its coordinates, so the stroke scales too: at size 14 on a
 * grid of 16, a width of 1.5 comes out at about 1.3 pixels.
 */
interface DrawnGlyphProps extends GlyphProps {
  /** How wide and high its paths are drawn; 16 when left out. */
  readonly grid?: number;
  readonly children: ReactNode;
}

/** A glyph drawn with the control's own colour. */
export function Glyph({ size = 16, grid = 16, children }: DrawnGlyphProps) {
  return (
    <svg
      className="kit-glyph"
      width={size}
      height={size}
      viewBox={`0 0 ${grid} ${grid}`}
      fill="none"
      stroke="currentColor"
      strokeWidth={1.5}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
    >
      {children}
    </svg>
  );
}

export function CheckGlyph(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <path d="M3 8.5 6.5 12 13 4.5" />
    </Glyph>
  );
}

export function ChevronGlyph(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <path d="m6 4 4 4-4 4" />
    </Glyph>
  );
}

export function CloseGlyph(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <path d="m4 4 8 8M12 4l-8 8" />
    </Glyph>
  );
}

export function MinusGlyph(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <path d="M3.5 8h9" />
    </Glyph>
  );
}

/**
 * Each segment is only 0.01 long, so the round line caps inherited from Glyph turn it into a dot.
 * The path's own strokeWidth of 2 sets the dot's diameter.
 */
export function MoreGlyph(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <path d="M3.5 8h.01M8 8h.01M12.5 8h.01" strokeWidth={2} />
    </Glyph>
  );
}

export function UndoGlyph(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <path d="M5.75 3 3 5.75 5.75 8.5" />
      <path d="M3 5.75h6.5a3.5 3.5 0 0 1 0 7H6" />
    </Glyph>
  );
}

export function PlusGlyph(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <path d="M8 3.5v9M3.5 8h9" />
    </Glyph>
  );
}

/**
 * The frame is left open at its lower right corner, where the arrowhead is drawn.
 */
export function PointGlyph(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <path d="M13.5 7.5v-3a2 2 0 0 0-2-2h-7a2 2 0 0 0-2 2v7a2 2 0 0 0 2 2h3" />
      <path d="m8.5 8.5 5.5 2-2.4 1.1L10.5 14z" />
    </Glyph>
  );
}

export function SearchGlyph(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <circle cx="7" cy="7" r="4.25" />
      <path d="m10.25 10.25 3 3" />
    </Glyph>
  );
}

export function MaximizeGlyph(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <path d="M9.5 3H13v3.5M13 3 9 7M6.5 13H3V9.5M3 13l4-4" />
    </Glyph>
  );
}

export function RestoreGlyph(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <path d="M12.5 7H9V3.5M9 7l4-4M3.5 9H7v3.5M7 9l-4 4" />
    </Glyph>
  );
}

/**
 * The lines break where the knobs sit, since an unfilled circle would let them show through. The
 * upper knob spans 10.25 ± 1.75, so its line stops at 8.5 and resumes at 12; move a knob and its
 * gap must move along.
 */
export function SettingsGlyph(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <path d="M2.5 5h6M12 5h1.5M2.5 11H4M7.5 11h6" />
      <circle cx="10.25" cy="5" r="1.75" />
      <circle cx="5.75" cy="11" r="1.75" />
    </Glyph>
  );
}

export function SendGlyph(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <path d="M8 13V3.5M4 7.5l4-4 4 4" />
    </Glyph>
  );
}
