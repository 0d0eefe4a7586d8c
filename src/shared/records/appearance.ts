import { z } from 'zod';

/** The sizes of the whole window, in percent. */
export const WINDOW_SIZES = [100, 110, 125, 150] as const;

export const CARD_SIZES = ['usual', 'wide', 'full', 'maximized'] as const;
export const USAGE_UNITS = ['tokens', 'usd'] as const;
export const DEFAULT_USAGE_UNIT = 'tokens';

export const DEFAULT_AMBIENT_STYLE = 'cold-sleep';
export const DEFAULT_AMBIENT_VOLUME = 50;

const percent = z.int().min(0).max(100);
const colour = z.string().regex(/^#[0-9a-fA-F]{6}$/);

/** A colour theme of the person's own: the six colours that every other one is worked out from. */
export const savedOwnThemeSchema = z.object({
  id: z.string().min(1),
  name: z.string().min(1),
  colors: z.object({
    background: colour,
    text: colour,
    accent: colour,
    hot: colour,
    danger: colour,
    captain: colour,
  }),
});
export type SavedOwnTheme = z.infer<typeof savedOwnThemeSchema>;

/** An own theme worked out into every colour token, for a viewer that holds none of the colour math. */
export const workedOwnThemeSchema = z.strictObject({
  id: z.string(),
  name: z.string(),
  base: z.enum(['dark', 'light']),
  tokens: z.record(z.string(), z.string()),
});
export type WorkedOwnTheme = z.infer<typeof workedOwnThemeSchema>;

/** An ambient style of the person's own; the player checks what it is made of. */
export const savedOwnAmbientStyleSchema = z.looseObject({ id: z.string().min(1), name: z.string().min(1) });
export type SavedOwnAmbientStyle = z.infer<typeof savedOwnAmbientStyleSchema>;

const fontName = z.string().min(1).max(200).optional();

/** How the window looks and sounds. A field that is left out keeps what was saved, unless it says otherwise. */
export const appearanceSchema = z.object({
  theme: z.enum(['dark', 'light']),
  /** A built-in or an own colour theme; absent for the base's own colours. */
  colorTheme: z.string().optional(),
  ownColorThemes: z.array(savedOwnThemeSchema).optional(),
  /** The opacity of the window's wash. */
  washStrength: percent.optional(),
  size: z.literal(WINDOW_SIZES).optional(),
  showCrewModelNames: z.boolean().optional(),
  cardSize: z.enum(CARD_SIZES).optional(),
  usageUnit: z.enum(USAGE_UNITS).optional(),
  crewGrouping: z.enum(['computer', 'project']).optional(),
  /** Absent for the app's own fonts: leaving them out takes the saved ones away. */
  fonts: z.object({ app: fontName, code: fontName, reading: fontName }).optional(),
  /** A language tag; absent for the computer's own language. */
  language: z.string().optional(),
  ambientMusic: z.boolean().optional(),
  ambientVolume: percent.optional(),
  ambientPaused: z.boolean().optional(),
  /** A style that this build does not know is kept as it was saved. */
  ambientStyle: z.string().optional(),
  ambientPlaysWhenAway: z.boolean().optional(),
  ambientOwnStyles: z.array(savedOwnAmbientStyleSchema).optional(),
});
export type Appearance = z.infer<typeof appearanceSchema>;

export const DEFAULT_APPEARANCE = {
  theme: 'dark',
  washStrength: 0,
  size: 100,
  showCrewModelNames: true,
} as const satisfies Appearance;
