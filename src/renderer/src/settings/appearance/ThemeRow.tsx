/*
 * Draws the colour choices as one radio group of swatches, each painted from the tokens of its own
 * choice. A choice is a pair, a base look and perhaps a colour theme on it, and both are sent to
 * the store in a single change. What `brought` gives comes first, the person's own themes follow
 * under their own label, and those alone carry a remove button.
 */
import { type CSSProperties, useId } from 'react';
import { fieldNames } from '../../../../shared/common/fieldNames.ts';
import {
  designRemoveNamed,
  settingsTheme,
  settingsThemeDark,
  settingsThemeLight,
  settingsThemeYours,
} from '../../../../shared/i18n/messages.ts';
import { BUILT_IN_THEMES } from '../../../../shared/looks/builtInThemes.ts';
import { BASE_TOKENS, type Base } from '../../../../shared/looks/colorTokens.ts';
import { builtInTheme, workedOwnThemes } from '../../../../shared/looks/themes.ts';
import { CloseGlyph, IconButton, Label } from '../../design/index.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { shellStore, useShellStore } from '../../state/shell.ts';
import './ThemeRow.css';

interface ThemeChoice {
  /** Undefined for a base's own colours. */
  readonly colorTheme: string | undefined;
  readonly name: string;
  readonly base: Base;
  /**
   * Keyed by the name of the CSS variable, such as `--bg-0`. A swatch uses the values directly, so
   * it shows its theme's colours while the window wears another.
   */
  readonly tokens: Readonly<Record<string, string>>;
}

/** The colours of everything: the app's two looks, the themes it brings, and the person's own. */
export function ThemeRow() {
  const theme = useShellStore(({ appearance }) => appearance.theme);
  const colorTheme = useShellStore(({ appearance }) => appearance.colorTheme);
  const ownThemes = useShellStore(({ appearance }) => appearance.ownColorThemes);
  // The two fields make up one setting here, so the first error present stands for both.
  const error = useShellStore(({ appearanceErrors: { theme, colorTheme } }) => theme ?? colorTheme);
  // Radios with the same name exclude each other and share the arrow keys; the generated name
  // keeps them apart from any other group in the window.
  const name = useId();
  const own: readonly ThemeChoice[] = workedOwnThemes(ownThemes ?? []).map(({ id, ...worked }) => ({
    ...worked,
    colorTheme: id,
  }));
  const choices = [...brought(), ...own];
  // The exact pair is looked for first, then the first choice with the same base. A stored colour
  // theme that is no longer in the list so falls back to the plain look: "dark" with a removed
  // theme marks the dark swatch.
  const shown =
    choices.find((choice) => choice.base === theme && choice.colorTheme === colorTheme) ??
    choices.find((choice) => choice.base === theme);
  // `isShown` compares objects, not ids. That works because `own` is spread into `choices` as it
  // is, so both lists hold the very objects that `shown` was searched among.
  const draw = (choice: ThemeChoice) => (
    <Swatch key={choice.colorTheme ?? choice.base} group={name} choice={choice} isShown={choice === shown} />
  );
  // The own themes are the tail of `choices`, so cutting off as many as there are leaves the
  // brought ones: of 7 choices with 2 own, the first 5.
  return (
    <SettingRow
      name="theme"
      title={settingsTheme()}
      error={error}
      below={
        <div role="radiogroup" aria-label={settingsTheme()}>
          <div className="theme-choices">{choices.slice(0, choices.length - own.length).map(draw)}</div>
          {own.length > 0 && (
            <div className="theme-own">
              <Label>{settingsThemeYours()}</Label>
              <div className="theme-choices">{own.map(draw)}</div>
            </div>
          )}
        </div>
      }
    />
  );
}

function Swatch({
  group,
  choice,
  isShown,
}: {
  readonly group: string;
  readonly choice: ThemeChoice;
  readonly isShown: boolean;
}) {
  const { colorTheme, name, base, tokens } = choice;
  const { changeAppearance, removeOwnColorTheme } = shellStore.getState();
  // A plain look has no id and is not removable. `Object.hasOwn` is used so that an id like
  // "toString" is not found on the prototype and taken for a built-in theme.
  const isOwn = colorTheme !== undefined && !Object.hasOwn(BUILT_IN_THEMES, colorTheme);
  const colors: CSSProperties = {
    background: tokens['--bg-0'],
    borderColor: tokens['--line-2'],
    color: tokens['--fg-1'],
  };
  // The mark follows the stored appearance and not the press itself. A press on a plain look sends
  // `colorTheme` as an explicit undefined beside the base.
  return (
    <div className="theme-choice">
      <label>
        <input
          type="radio"
          className="kit-unseen"
          name={group}
          checked={isShown}
          onChange={() => void changeAppearance('theme', { theme: base, colorTheme })}
        />
        <span className="theme-swatch" style={colors} aria-hidden="true">
          <b>Aa</b>
          {['--accent', '--hot', '--danger', '--captain'].map((token) => (
            <i key={token} style={{ background: tokens[token] }} />
          ))}
        </span>
        <span>{name}</span>
      </label>
      {isOwn && (
        <IconButton
          size="sm"
          label={designRemoveNamed({ name })}
          onClick={() => void removeOwnColorTheme(colorTheme)}
        >
          <CloseGlyph size={12} />
        </IconButton>
      )}
    </div>
  );
}

/**
 * The two plain looks must stay in front, because `ThemeRow` falls back to the first choice of a
 * base. The list is made at each call, so the names of those looks follow the language.
 */
function brought(): readonly ThemeChoice[] {
  return [
    { colorTheme: undefined, name: settingsThemeDark(), base: 'dark', tokens: BASE_TOKENS.dark },
    { colorTheme: undefined, name: settingsThemeLight(), base: 'light', tokens: BASE_TOKENS.light },
    ...fieldNames(BUILT_IN_THEMES).map((id) => ({
      colorTheme: id,
      name: BUILT_IN_THEMES[id].name,
      base: builtInTheme(id).base,
      tokens: builtInTheme(id).tokens,
    })),
  ];
}
