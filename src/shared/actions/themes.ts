/*
 * Describes the one action that changes the look. A single `theme` value covers two stored fields:
 * toRequest splits it into base and colour theme, and readValue joins them again.
 */
import { z } from 'zod';
import { fieldNames } from '../common/fieldNames.ts';
import { BUILT_IN_THEMES, isBuiltInTheme } from '../looks/builtInThemes.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

/**
 * The names accepted as input, also listed in the error for a wrong one.
 */
const THEMES = ['dark', 'light', ...fieldNames(BUILT_IN_THEMES)] as const;

export const themeActions = {
  theme: actionLine({
    area: 'appearance',
    tier: 'asked',
    line: 'Wears a look: "dark", "light" or a colour theme by its id.',
    change: 'amx:settings:appearance:set',
    current: 'amx:settings:appearance:get',
    fields: ['theme', 'colorTheme'],
    value: z.strictObject({
      theme: z.enum(THEMES, { error: () => `No look of that name. Choose one of: ${THEMES.join(', ')}.` }),
    }),
    toRequest({ theme }, current) {
      // The request carries the other appearance settings along unchanged. `colorTheme` is dropped
      // first, because a plain "dark" or "light" would otherwise leave the earlier colour theme
      // on.
      const { colorTheme: _, ...kept } = current;
      return [
        isBuiltInTheme(theme)
          ? { ...kept, theme: BUILT_IN_THEMES[theme].base, colorTheme: theme }
          : { ...kept, theme },
      ];
    },
    readValue: ({ theme, colorTheme }) => ({ theme: colorTheme ?? theme }),
    done: ({ theme }) => `switched to the ${nameOfTheme(theme)} theme`,
    // Words the outcome from the settings themselves, so it can also name one of the captain's own
    // colour themes, which isn't among the accepted values.
    settled(_from, { theme, colorTheme, ownColorThemes }) {
      const own = ownColorThemes?.find(({ id }) => id === colorTheme);
      return `switched to the ${own?.name ?? nameOfTheme(colorTheme ?? theme)} theme`;
    },
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

function nameOfTheme(id: string): string {
  return isBuiltInTheme(id) ? BUILT_IN_THEMES[id].name : id;
}
