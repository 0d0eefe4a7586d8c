import { fieldNames } from '../common/fieldNames.ts';
import type { SavedOwnTheme } from '../records/appearance.ts';
import type { Base, LookTokens } from './colorTokens.ts';
import { contrast, lift } from './contrast.ts';
import { colorDistance, formatColor, fromLch, oklabToRgb, parseColor, rgbToOklab, toLch } from './oklab.ts';

/** The six colours that a theme is made of, by what each is for. */
export type ThemeColors = SavedOwnTheme['colors'];
type Role = Exclude<keyof ThemeColors, 'background'>;

export interface WorkedTheme {
  readonly base: Base;
  /** Every token that differs between the looks. */
  readonly tokens: LookTokens;
  /** A line for each pair of colours that is hard to tell apart. */
  readonly faults: readonly string[];
  /** A line for each colour that was moved to be readable on the background. */
  readonly moved: readonly string[];
}

/** The least contrast of each colour with the background. */
export const FLOORS = {
  text: 10.5,
  accent: 4.5,
  hot: 4.5,
  danger: 4.5,
  captain: 4.5,
} as const satisfies Readonly<Record<Role, number>>;

/** The least distance between two colours that mean different things. */
export const APART = 0.07;

const HELD_APART = [
  ['hot', 'accent'],
  ['danger', 'accent'],
  ['danger', 'hot'],
  ['captain', 'accent'],
] as const satisfies readonly (readonly [Role, Role])[];

const SECOND_TEXT_FLOOR = 6;
const FAINT_TEXT_FLOOR = 4.5;
const IDLE_FLOOR = 3;

const INK = '#05070d';
const PAPER = '#ffffff';

/** What a dark and a light theme do differently, as the app's own two looks do. */
const SHADES = {
  dark: {
    floor: -0.066,
    panel: -0.03,
    over: 0.036,
    pressed: -0.12,
    dim: 0.14,
    glow: 0.35,
    lines: [0.2, 0.24],
  },
  light: {
    floor: -0.042,
    panel: -0.019,
    over: -0.058,
    pressed: -0.09,
    dim: 0.1,
    glow: 0.25,
    lines: [0.18, 0.26],
  },
} as const;

/** Works six colours out into every colour of the app. Colours that are too close are told, never refused. */
export function workOutTheme(colors: ThemeColors): WorkedTheme {
  const { background } = colors;
  const dark = contrast(background, PAPER) >= contrast(background, '#000000');
  const shades = SHADES[dark ? 'dark' : 'light'];
  const readable = (color: string, floor: number) => lift(color, background, floor, dark).color;
  const used = {
    text: readable(colors.text, FLOORS.text),
    accent: readable(colors.accent, FLOORS.accent),
    hot: readable(colors.hot, FLOORS.hot),
    danger: readable(colors.danger, FLOORS.danger),
    captain: readable(colors.captain, FLOORS.captain),
  } as const satisfies Readonly<Record<Role, string>>;
  const { text, accent, hot, danger, captain } = used;

  const floor = lightened(background, shades.floor);
  const quiet = readable(mixed(text, background, 0.55), IDLE_FLOOR);
  const line = mixed(text, accent, 0.3);
  const dim = (color: string) => translucent(color, shades.dim);
  return {
    base: dark ? 'dark' : 'light',
    tokens: {
      '--bg-0': floor,
      '--material-tint': translucent(floor, 1),
      '--bg-1': lightened(background, shades.panel),
      '--bg-2': background.toLowerCase(),
      '--bg-3': lightened(background, shades.over),
      '--line-1': translucent(line, shades.lines[0]),
      '--line-2': translucent(line, shades.lines[1]),
      '--fg-1': text,
      '--fg-2': readable(mixed(text, background, 0.28), SECOND_TEXT_FLOOR),
      '--fg-3': readable(mixed(text, background, 0.42), FAINT_TEXT_FLOOR),
      '--accent': accent,
      '--accent-strong': readable(lightened(accent, shades.pressed), FLOORS.accent),
      '--accent-dim': dim(accent),
      '--accent-glow': translucent(accent, shades.glow),
      '--on-accent': contrast(accent, INK) >= contrast(accent, PAPER) ? INK : PAPER,
      '--ok': accent,
      '--ok-dim': dim(accent),
      '--hot': hot,
      '--hot-dim': dim(hot),
      '--hot-glow': translucent(hot, shades.glow),
      '--warn': hot,
      '--warn-dim': dim(hot),
      '--danger': danger,
      '--danger-dim': dim(danger),
      '--captain': captain,
      '--captain-dim': dim(captain),
      '--idle': quiet,
      '--slot-premium': danger,
      '--slot-high': hot,
      '--slot-medium': accent,
      '--slot-low': quiet,
      '--bucket-premium': danger,
      '--bucket-high': hot,
      '--bucket-medium': accent,
      '--bucket-low': quiet,
      '--wire-accent': accent,
      '--wire-hot': hot,
      '--wire-dim': mixed(accent, background, 0.5),
      '--wire-boost': dark ? '1' : '1.4',
      '--halo-boost': '1.2',
    },
    faults: HELD_APART.filter(([one, other]) => colorDistance(used[one], used[other]) < APART).map(
      ([one, other]) => `${one} ${colors[one]} is too close to ${other} ${colors[other]}`,
    ),
    moved: fieldNames(used)
      .filter((role) => used[role] !== colors[role])
      .map((role) => `${role} ${colors[role]} → ${used[role]}, to be readable on ${background}`),
  };
}

function lightened(color: string, by: number): string {
  const [lightness, chroma, hue] = toLch(color);
  return fromLch([lightness + by, chroma, hue]);
}

/** `share` of the way from one colour to another. */
function mixed(from: string, to: string, share: number): string {
  const [l1, a1, b1] = rgbToOklab(parseColor(from));
  const [l2, a2, b2] = rgbToOklab(parseColor(to));
  const between = (one: number, other: number) => one + (other - one) * share;
  return formatColor(oklabToRgb([between(l1, l2), between(a1, a2), between(b1, b2)]));
}

function translucent(color: string, opacity: number): string {
  const channels = parseColor(color).map((channel) => Math.round(channel * 255));
  return `rgba(${channels.join(', ')}, ${opacity})`;
}
