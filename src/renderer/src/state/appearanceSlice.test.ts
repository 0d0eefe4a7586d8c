import assert from 'node:assert/strict';
import { test } from 'node:test';
import { standInHome } from '../../../../test/standins/standInHome.ts';
import type { Appearance } from '../../../shared/records/appearance.ts';
import { createShellStore } from './shellStore.ts';

const COLORS = {
  background: '#1e1e2e',
  text: '#cdd6f4',
  accent: '#89b4fa',
  hot: '#fab387',
  danger: '#f38ba8',
  captain: '#cba6f7',
};

/** A window beside a home that keeps its look, or refuses to. */
async function windowWith(saved: Appearance) {
  // An empty refusal lets writes through; any other text is thrown as the error. Only writes that
  // were kept are counted.
  const home = { saved, refusal: '', writes: 0 };
  const { api } = standInHome({
    'amx:settings:appearance:get': () => home.saved,
    'amx:settings:appearance:set': (appearance) => {
      if (home.refusal) throw new Error(home.refusal);
      home.writes += 1;
      home.saved = appearance;
      return appearance;
    },
  });
  const storage = { length: 0, key: () => null, getItem: () => null, setItem() {}, removeItem() {} };
  const store = createShellStore({ api, keySystem: 'mac', storage });
  // The saved look must be loaded first, because each write sends the whole look, built on what
  // the home last said.
  await store.getState().loadAppearance();
  // State is a function so that each assertion reads the store as it is then.
  return { home, state: () => store.getState() };
}

test('removing what is in use falls back to the usual, in one save', async () => {
  const own = { id: 'mine', name: 'Mine', colors: COLORS };
  const style = { id: 'rain', name: 'Rain' };
  const { home, state } = await windowWith({
    theme: 'dark',
    colorTheme: 'mine',
    ownColorThemes: [own, { ...own, id: 'other' }],
    ambientStyle: 'rain',
    ambientOwnStyles: [style],
  });
  // Left unawaited, so that the next assertion sees the window before the home has answered.
  const removed = state().removeOwnColorTheme('mine');
  assert.equal(state().appearance.colorTheme, undefined, 'shown at once');
  assert.equal(await removed, true);
  // The field has to be gone from the saved look, not merely undefined, and the list and the
  // choice went in a single write.
  assert.deepEqual([home.writes, 'colorTheme' in home.saved], [1, false]);
  assert.deepEqual(
    home.saved.ownColorThemes?.map(({ id }) => id),
    ['other'],
  );

  await state().removeAmbientOwnStyle('rain');
  assert.deepEqual(
    [home.writes, home.saved.ambientStyle, home.saved.ambientOwnStyles],
    [2, 'cold-sleep', []],
  );
});

test('changes asked together all hold, and a refused one is told to its own choice', async () => {
  const { home, state } = await windowWith({ theme: 'dark', size: 100 });
  // Both are asked before either is answered. Had the second write been built on the look at the
  // start, it would have put the size back to 100.
  const both = [
    state().changeAppearance('size', { size: 125 }),
    state().changeAppearance('theme', { theme: 'light' }),
  ];
  assert.deepEqual(state().appearance, { theme: 'light', size: 125 });
  assert.deepEqual(await Promise.all(both), [true, true]);
  assert.deepEqual(home.saved, { theme: 'light', size: 125 });

  // From here the home refuses, so the shown look must fall back to the last one saved, with the
  // reason under the refused choice alone.
  home.refusal = 'The home is updating.';
  assert.equal(await state().changeAppearance('washStrength', { washStrength: 40 }), false);
  assert.deepEqual(state().appearance, { theme: 'light', size: 125 });
  assert.deepEqual(state().appearanceErrors, { washStrength: 'The home is updating.' });
});
