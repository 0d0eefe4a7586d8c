import { COLORS } from './colorTokens.ts';

/** Distances, on a base of 4 px. */
export const SPACING = {
  '--space-1': 4,
  '--space-2': 8,
  '--space-3': 12,
  '--space-4': 16,
  '--space-5': 24,
  '--space-6': 32,
  '--space-7': 48,
  '--space-8': 64,
  '--space-9': 96,
} as const;

export const TEXT_SIZES = {
  /** Micro labels, in upper case. */
  '--text-xs': 11,
  /** What stands beside the matter. */
  '--text-sm': 12.5,
  '--text-base': 14,
  /** Titles of cards, and text being written. */
  '--text-md': 16,
  '--text-lg': 20,
  '--text-xl': 28,
  /** The greeting where nothing is yet. */
  '--text-display': 44,
} as const;

export const RADII = {
  /** Small controls that must read as square. */
  '--radius-xs': 3,
  /** Badges and key caps. */
  '--radius-s': 6,
  /** Buttons and fields. */
  '--radius-m': 10,
  /** Cards and panels. */
  '--radius-l': 16,
  '--radius-pill': 999,
} as const;

export interface ColorToken {
  readonly name: string;
  readonly dark: string;
  readonly light: string;
}

export interface ScaleToken {
  readonly name: string;
  readonly px: number;
}

/** The scale as data, for code that names the nearest token of a value without reading a style sheet. */
export const designTokens: {
  readonly colors: readonly ColorToken[];
  readonly spacing: readonly ScaleToken[];
  readonly textSizes: readonly ScaleToken[];
  readonly radii: readonly ScaleToken[];
} = {
  colors: Object.entries(COLORS).map(([name, [dark, light]]) => ({ name, dark, light })),
  spacing: steps(SPACING),
  textSizes: steps(TEXT_SIZES),
  radii: steps(RADII),
};

function steps(scale: Readonly<Record<string, number>>): readonly ScaleToken[] {
  return Object.entries(scale).map(([name, px]) => ({ name, px }));
}
