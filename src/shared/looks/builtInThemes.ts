/** The colour themes that the app brings, in the order in which they are offered; each sits on one base. */
export const BUILT_IN_THEMES = {
  'rose-pine': { name: 'Rosé Pine', base: 'dark' },
  'tokyo-night': { name: 'Tokyo Night', base: 'dark' },
  dracula: { name: 'Dracula', base: 'dark' },
  'catppuccin-frappe': { name: 'Catppuccin Frappé', base: 'dark' },
  'one-light': { name: 'One Light', base: 'light' },
} as const;
export type BuiltInThemeId = keyof typeof BUILT_IN_THEMES;

export function isBuiltInTheme(id: string): id is BuiltInThemeId {
  return Object.hasOwn(BUILT_IN_THEMES, id);
}
