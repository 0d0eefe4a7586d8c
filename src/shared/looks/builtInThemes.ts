/*
 * Holds fixed palettes of six colours each, under an id and with the base each sits on. `as const
 * satisfies` checks every entry against the interface yet keeps the literal keys, and the id type
 * is taken from those. A palette added here therefore widens the type and the guard together.
 */
import type { Base } from './colorTokens.ts';
import type { ThemeColors } from './workOutTheme.ts';

interface BuiltInTheme {
  readonly name: string;
  /**
   * Stated by hand, while `workOutTheme` finds the base from the colours alone. The tests compare
   * the two, so a background changed from dark to light needs this changed as well.
   */
  readonly base: Base;
  readonly colors: ThemeColors;
}

/** The colour themes that the app brings, in the order in which they are offered; each sits on one base. */
export const BUILT_IN_THEMES = {
  'rose-pine': {
    name: 'Rosé Pine',
    base: 'dark',
    colors: {
      background: '#1f1d2e',
      text: '#e0def4',
      accent: '#c4a7e7',
      hot: '#f6c177',
      danger: '#eb6f92',
      captain: '#9ccfd8',
    },
  },
  'tokyo-night': {
    name: 'Tokyo Night',
    base: 'dark',
    colors: {
      background: '#1a1b26',
      text: '#c0caf5',
      accent: '#7aa2f7',
      hot: '#ff9e64',
      danger: '#f7768e',
      captain: '#bb9af7',
    },
  },
  dracula: {
    name: 'Dracula',
    base: 'dark',
    colors: {
      background: '#282a36',
      text: '#f8f8f2',
      accent: '#bd93f9',
      hot: '#ffb86c',
      danger: '#ff5555',
      captain: '#8be9fd',
    },
  },
  'catppuccin-frappe': {
    name: 'Catppuccin Frappé',
    base: 'dark',
    colors: {
      background: '#303446',
      text: '#c6d0f5',
      accent: '#ca9ee6',
      hot: '#ef9f76',
      danger: '#e78284',
      captain: '#8caaee',
    },
  },
  'one-light': {
    name: 'One Light',
    base: 'light',
    colors: {
      background: '#fafafa',
      text: '#383a42',
      accent: '#4078f2',
      hot: '#c18401',
      danger: '#e45649',
      captain: '#a626a4',
    },
  },
} as const satisfies Readonly<Record<string, BuiltInTheme>>;
export type BuiltInThemeId = keyof typeof BUILT_IN_THEMES;

export function isBuiltInTheme(id: string): id is BuiltInThemeId {
  // Looks at own keys only: `toString`, which `in` would find on the prototype, is refused.
  return Object.hasOwn(BUILT_IN_THEMES, id);
}
