/*
 * Checks the colour arithmetic first, then what is built on it: lifting to a contrast floor,
 * working six colours out into tokens, and choosing the theme for a base. Expected colours are
 * written out as literals, so a change to the conversion or the search shows up here as a
 * different hex value. The last tests cover typeface ranges, card widths and the window material,
 * which share nothing with the colours. No test depends on another having run.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { test } from 'node:test';
import { BUILT_IN_THEMES } from './builtInThemes.ts';
import { BASE_TOKENS } from './colorTokens.ts';
import { contrast, lift } from './contrast.ts';
import { colorDistance, fromLch, toLch } from './oklab.ts';
import { frameThemeRule, ownThemesRead, shownTheme, themeOf } from './themes.ts';
import { TYPEFACE_FILES } from './typefaces.ts';
import { cardWidthPx, widerCardWidth, windowMaterialArgument, windowMaterialFromArgv } from './window.ts';
import { FLOORS, type ThemeColors, workOutTheme } from './workOutTheme.ts';

const FRAPPE: ThemeColors = BUILT_IN_THEMES['catppuccin-frappe'].colors;
/**
 * Its hot and accent colours lie just 0.018 apart, which makes it the palette with a fault.
 */
const TOO_CLOSE: ThemeColors = {
  background: '#1e1e2e',
  text: '#cdd6f4',
  accent: '#89b4fa',
  hot: '#8aadf4',
  danger: '#f38ba8',
  captain: '#cba6f7',
};

test('contrast and distance are those that people publish', () => {
  // White has luminance 1 and black 0, so the ratio is 1.05 / 0.05 = 21. The two greys below are
  // one step apart and stand on either side of 4.5.
  assert.equal(contrast('#ffffff', '#000000'), 21);
  assert.equal(contrast('#767676', '#ffffff').toFixed(2), '4.54');
  assert.ok(contrast('#777777', '#ffffff') < 4.5);
  assert.equal(colorDistance('#000000', '#ffffff').toFixed(3), '1.000');
  assert.equal(colorDistance('#7fdcff', '#7fdcff'), 0);
  assert.equal(colorDistance('#8aadf4', '#89b4fa').toFixed(3), '0.018');
});

test('a colour that no screen shows keeps its lightness and hue, and gives up chroma', () => {
  const [lightness, , hue] = toLch('#2a7de1');
  const [shownLightness, shownChroma, shownHue] = toLch(fromLch([lightness, 0.4, hue]));
  // The tolerances are needed because `fromLch` rounds each channel to one of 256 steps, which
  // shifts lightness and hue a little.
  assert.ok(Math.abs(shownLightness - lightness) < 0.01 && Math.abs(shownHue - hue) < 1);
  assert.ok(shownChroma > 0.1 && shownChroma < 0.4);
  // Lightness is clamped to 1 first. No chroma fits there, so the halving closes in on zero and
  // leaves white; -1 ends at black in the same way.
  assert.equal(fromLch([1.5, 0.1, 40]), '#ffffff');
  assert.equal(fromLch([-1, 0.1, 40]), '#000000');
});

test('a colour is lifted to its floor and no further', () => {
  // A colour already at the floor comes back untouched, so lifting the result of a lift changes
  // nothing.
  assert.deepEqual(lift('#e7edff', '#303446', 10.5, true), { color: '#e7edff', moved: 0 });
  const { color, moved } = lift('#c6d0f5', '#303446', 10.5, true);
  assert.equal(color, '#e7edff');
  assert.equal(moved.toFixed(3), '0.085');
  const darker = lift('#c18401', '#fafafa', 4.5, false).color;
  // The upper bound shows that the search stops just past the floor instead of running on towards
  // black.
  assert.ok(contrast(darker, '#fafafa') >= 4.5 && contrast(darker, '#fafafa') < 4.6);
  // Only black against white reaches 21, so every round fails and the colour is returned as it was
  // given.
  assert.deepEqual(lift('#808080', '#909090', 21, true), { color: '#808080', moved: 0 });
});

test('six colours are worked out into every token, with what was moved and what is too close', () => {
  const frappe = workOutTheme(FRAPPE);
  assert.equal(frappe.tokens['--fg-1'], '#e7edff');
  assert.equal(frappe.moved.length, 1);
  assert.match(frappe.moved[0] ?? '', /^text #c6d0f5 → #e7edff/);
  assert.deepEqual(workOutTheme(TOO_CLOSE).faults, ['hot #8aadf4 is too close to accent #89b4fa']);
});

test('every built-in theme is readable on the base it names, and has no fault', () => {
  for (const [id, { base, colors }] of Object.entries(BUILT_IN_THEMES)) {
    const theme = workOutTheme(colors);
    assert.equal(theme.base, base, id);
    assert.deepEqual(theme.faults, [], id);
    // Sorted because only the set of names matters: a theme must give a value for each token that
    // its base has.
    assert.deepEqual(Object.keys(theme.tokens).sort(), Object.keys(BASE_TOKENS[base]).sort(), id);
    const ground = colors.background;
    assert.ok(contrast(theme.tokens['--fg-1'], ground) >= FLOORS.text, id);
    for (const name of ['--fg-2', '--fg-3', '--accent', '--hot', '--danger', '--captain'] as const) {
      assert.ok(contrast(theme.tokens[name], ground) >= 4.5, `${id} ${name}`);
    }
    // Words on a filled control are measured against the fill, not the background, and with a
    // slightly lower floor of 4.4.
    for (const filled of ['--accent', '--accent-strong'] as const) {
      assert.ok(contrast(theme.tokens['--on-accent'], theme.tokens[filled]) >= 4.4, `${id} on ${filled}`);
    }
  }
});

test('a built-in theme shows on its own base only', () => {
  // Each row holds the chosen id, the base in use, the theme that should show, and a declaration
  // the rule must contain. Where the theme doesn't fit the base or is unknown, the expected accent
  // is the base's own.
  const cases = [
    ['dracula', 'dark', 'dracula', '--accent: #bd93f9;'],
    ['dracula', 'light', undefined, '--accent: #0e8fd0;'],
    ['one-light', 'light', 'one-light', undefined],
    ['solarized', 'dark', undefined, '--accent: #7fdcff;'],
    [undefined, 'light', undefined, '--accent: #0e8fd0;'],
  ] as const;
  for (const [id, base, shown, declared] of cases) {
    assert.equal(shownTheme(id, base), shown, `${id} on ${base}`);
    const rule = frameThemeRule(base, id);
    assert.ok(rule.startsWith(':root, [data-theme="light"], [data-theme="dark"] {') && rule.endsWith('}'));
    assert.ok(declared === undefined || rule.includes(declared), `${id} on ${base}`);
  }
});

test("the person's own themes are found by id, and told worked out in their order", () => {
  // Listed with `b` before `a`, so that sorting by id would fail the order check below.
  const own = [
    { id: 'b', name: 'Bay', colors: TOO_CLOSE },
    { id: 'a', name: 'Ash', colors: FRAPPE },
  ];
  assert.equal(themeOf('a', own)?.tokens['--fg-1'], '#e7edff');
  // Strict `equal` compares objects by identity: a second lookup must return the same worked-out
  // theme, not an equal copy.
  assert.equal(themeOf('a', own), themeOf('a', own));
  assert.equal(themeOf('dracula', own)?.tokens['--accent'], '#bd93f9');
  assert.equal(themeOf('gone', own), undefined);
  assert.deepEqual(
    ownThemesRead({ ownColorThemes: own }).themes.map(({ id, name, base }) => [id, name, base]),
    [
      ['b', 'Bay', 'dark'],
      ['a', 'Ash', 'dark'],
    ],
  );
  assert.deepEqual(ownThemesRead({}), { themes: [] });
});

test('each subset of a typeface covers what its published files do', () => {
  // An ES module has no `require` of its own; this one finds the installed package's JSON file.
  const require = createRequire(import.meta.url);
  for (const { family, subset, range } of TYPEFACE_FILES) {
    const name = family.toLowerCase().replace(' ', '-');
    const published = JSON.parse(
      readFileSync(require.resolve(`@fontsource-variable/${name}/unicode.json`), 'utf8'),
    );
    assert.equal(range.replaceAll(' ', ''), published[subset], `${family} ${subset}`);
  }
});

test('the wider of two card widths counts, and an unknown window material is opaque', () => {
  assert.equal(widerCardWidth('wide', 'regular'), 'wide');
  assert.equal(widerCardWidth('regular', 'full'), 'full');
  assert.equal(widerCardWidth('full'), 'full');
  assert.deepEqual([cardWidthPx(), cardWidthPx('regular')], [800, 560]);
  for (const material of ['translucent', 'opaque'] as const) {
    // A round trip: the argument is written by one function and read back by the other, and
    // needn't come first in the list.
    assert.equal(windowMaterialFromArgv(['page', windowMaterialArgument(material)]), material);
  }
  assert.equal(windowMaterialFromArgv(['--zw-window-material=glass']), 'opaque');
  assert.equal(windowMaterialFromArgv([]), 'opaque');
});
