import type { Appearance, SavedOwnTheme, WorkedOwnTheme } from '../records/appearance.ts';
import { BUILT_IN_THEMES, type BuiltInThemeId, isBuiltInTheme } from './builtInThemes.ts';
import { BASE_TOKENS, type Base } from './colorTokens.ts';
import { type ThemeColors, type WorkedTheme, workOutTheme } from './workOutTheme.ts';

const worked = new WeakMap<ThemeColors, WorkedTheme>();

export function builtInTheme(id: BuiltInThemeId): WorkedTheme {
  return workedOnce(BUILT_IN_THEMES[id].colors);
}

/** The theme that a saved look names; undefined where it names none that is there. */
export function themeOf(
  colorTheme: string | undefined,
  ownThemes: readonly SavedOwnTheme[] = [],
): WorkedTheme | undefined {
  if (colorTheme === undefined) return undefined;
  if (isBuiltInTheme(colorTheme)) return builtInTheme(colorTheme);
  const own = ownThemes.find(({ id }) => id === colorTheme);
  return own && workedOnce(own.colors);
}

/** The built-in theme that a look shows on a base: one that sits on the other base doesn't show. */
export function shownTheme(colorTheme: string | undefined, base: Base): BuiltInThemeId | undefined {
  if (colorTheme === undefined || !isBuiltInTheme(colorTheme)) return undefined;
  return builtInTheme(colorTheme).base === base ? colorTheme : undefined;
}

/** The style rule that puts a document on a base into a built-in theme, or into the base's own colours. */
// Waits for the phone's page.
export function frameThemeRule(base: Base, colorTheme?: string): string {
  const shown = shownTheme(colorTheme, base);
  return themeRule(shown === undefined ? BASE_TOKENS[base] : builtInTheme(shown).tokens);
}

/** The style rule that gives a document these colours, whichever base it is on. */
export function themeRule(tokens: Readonly<Record<string, string>>): string {
  const declarations = Object.entries(tokens).map(([name, value]) => `${name}: ${value};`);
  return `:root, [data-theme="light"], [data-theme="dark"] { ${declarations.join(' ')} }`;
}

/** The person's own themes for a viewer that can't work them out itself, in the saved order. */
export function ownThemesRead({ ownColorThemes = [] }: Pick<Appearance, 'ownColorThemes'>): {
  themes: WorkedOwnTheme[];
} {
  return { themes: workedOwnThemes(ownColorThemes) };
}

export function workedOwnThemes(themes: readonly SavedOwnTheme[]): WorkedOwnTheme[] {
  return themes.map(({ id, name, colors }) => {
    const { base, tokens } = workedOnce(colors);
    return { id, name, base, tokens };
  });
}

/** A theme is worked out once for each record of colours that someone still holds. */
function workedOnce(colors: ThemeColors): WorkedTheme {
  const known = worked.get(colors);
  if (known) return known;
  const theme = workOutTheme(colors);
  worked.set(colors, theme);
  return theme;
}
