/** The two looks that everything is drawn in; a colour theme sits on one of them. */
export type Base = 'dark' | 'light';

/** Each colour of the app by its token, on the dark base and on the light one. */
export const COLORS = {
  /** The void behind everything. */
  '--bg-0': ['#05070d', '#eef1f7'],
  /** Laid over the system's own window material, as strongly as the wash says. */
  '--material-tint': ['rgba(5, 7, 13, 1)', 'rgba(238, 241, 247, 1)'],
  /** Panels and fields. */
  '--bg-1': ['#0a0e18', '#f7f9fc'],
  /** Cards. */
  '--bg-2': ['#0f1424', '#ffffff'],
  /** What lies over others, and what the pointer rests on. */
  '--bg-3': ['#161c30', '#e7ecf5'],
  '--line-1': ['rgba(150, 180, 255, 0.2)', 'rgba(30, 50, 90, 0.18)'],
  /** The border of what is focused or in use. */
  '--line-2': ['rgba(150, 180, 255, 0.24)', 'rgba(30, 50, 90, 0.26)'],
  '--fg-1': ['#e9eef8', '#151b2b'],
  '--fg-2': ['#98a4bd', '#4d5a75'],
  '--fg-3': ['#7a86a0', '#5f6a82'],
  '--accent': ['#7fdcff', '#0e8fd0'],
  '--accent-strong': ['#38aae6', '#0a72a8'],
  '--accent-dim': ['rgba(127, 220, 255, 0.14)', 'rgba(14, 143, 208, 0.1)'],
  '--accent-glow': ['rgba(127, 220, 255, 0.35)', 'rgba(14, 143, 208, 0.25)'],
  /** Words and marks on a control filled with the accent. */
  '--on-accent': ['#05070d', '#05070d'],
  '--ok': ['#7fdcff', '#0e8fd0'],
  '--ok-dim': ['rgba(127, 220, 255, 0.14)', 'rgba(14, 143, 208, 0.1)'],
  /** The one hot colour. */
  '--hot': ['#ffa257', '#d97a1f'],
  '--hot-dim': ['rgba(255, 162, 87, 0.14)', 'rgba(217, 122, 31, 0.12)'],
  '--hot-glow': ['rgba(255, 148, 66, 0.35)', 'rgba(217, 122, 31, 0.28)'],
  '--warn': ['#ffa257', '#d97a1f'],
  '--warn-dim': ['rgba(255, 162, 87, 0.14)', 'rgba(217, 122, 31, 0.12)'],
  '--danger': ['#ff6b52', '#cf4a2e'],
  '--danger-dim': ['rgba(255, 107, 82, 0.12)', 'rgba(207, 74, 46, 0.1)'],
  /** What the captain did. */
  '--captain': ['#b99aff', '#7254c9'],
  '--captain-dim': ['rgba(185, 154, 255, 0.14)', 'rgba(114, 84, 201, 0.12)'],
  '--idle': ['#5d6884', '#8b96ad'],
  /** How much intelligence a task is given. */
  '--slot-premium': ['#ff6b52', '#cf4a2e'],
  '--slot-high': ['#ffa257', '#d97a1f'],
  '--slot-medium': ['#7fdcff', '#0e8fd0'],
  '--slot-low': ['#8a93a8', '#8b96ad'],
  /** The names the slots had first, which panels still use. */
  '--bucket-premium': ['#ff6b52', '#cf4a2e'],
  '--bucket-high': ['#ffa257', '#d97a1f'],
  '--bucket-medium': ['#7fdcff', '#0e8fd0'],
  '--bucket-low': ['#8a93a8', '#8b96ad'],
  /** The lines of the characters that are drawn on canvas. */
  '--wire-accent': ['#7fdcff', '#0a72a8'],
  '--wire-hot': ['#ffa257', '#e8760a'],
  '--wire-dim': ['#2e6a8c', '#82b4cf'],
} as const;
export type ColorName = keyof typeof COLORS;

/** How strongly the canvas draws on each base; they go where the colours go. */
export const BOOSTS = {
  '--wire-boost': ['1', '1.4'],
  '--halo-boost': ['1.2', '1.2'],
} as const;
export type BoostName = keyof typeof BOOSTS;

/** A value for every token that differs between the looks. */
export type LookTokens = Readonly<Record<ColorName | BoostName, string>>;

export const BASE_TOKENS: Readonly<Record<Base, Readonly<Record<string, string>>>> = {
  dark: tokensOf(0),
  light: tokensOf(1),
};

function tokensOf(base: 0 | 1): Readonly<Record<string, string>> {
  return Object.fromEntries(
    Object.entries({ ...COLORS, ...BOOSTS }).map(([name, values]) => [name, values[base]]),
  );
}
