/*
 * Checks the preferences service together with a real settings store and panels switch on an
 * in-memory database. Pushes to the windows are collected in an array, so the tests can compare
 * what was sent with what is read. A second service over the same database stands for the next
 * start of the app.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ShellPreferences } from '../../shared/channels/settings.ts';
import type { Appearance } from '../../shared/records/appearance.ts';
import { DEFAULT_SAVED_KEYMAP, type SavedKeymap } from '../../shared/records/keymap.ts';
import { openInMemoryDatabase } from '../storage/database.ts';
import { SettingsStore } from '../storage/settings/settingsStore.ts';
import { PanelsSwitch } from './panelsSwitch.ts';
import { ShellPreferencesService } from './shellPreferences.ts';

function preferencesOf(db = openInMemoryDatabase()) {
  const pushes: ShellPreferences[] = [];
  const settings = new SettingsStore(db);
  const panels = new PanelsSwitch(settings);
  const preferences = new ShellPreferencesService({
    settings,
    panels,
    // Only whole-value pushes are kept; comparing the channel also narrows the payload to
    // ShellPreferences.
    emit: (channel, payload) => {
      if (channel === 'amx:shell:preferences') pushes.push(payload);
    },
    speak: () => {},
  });
  return { preferences, panels, pushes };
}

test('a write pushes the whole value once, as it is then read', () => {
  const { preferences, pushes } = preferencesOf();
  const appearance: Appearance = { theme: 'light', size: 100, washStrength: 0, showCrewModelNames: true };
  assert.deepEqual(preferences.setTheme('light'), appearance);
  // Exactly one entry: setTheme writes through setAppearance, and only that pushes.
  assert.deepEqual(pushes, [
    {
      appearance,
      layout: { collapsedPanels: {}, hiddenPanels: {}, placements: {} },
      panels: { enabled: true, offReason: null },
    },
  ]);
  assert.deepEqual(preferences.get(), pushes[0]);
  preferences.setAppearance({ ...appearance, theme: 'dark', colorTheme: 'rose-pine' });
  // Picking a plain theme drops the color theme: dark with 'rose-pine' becomes light with none.
  assert.equal(preferences.setTheme('light').colorTheme, undefined);
});

test('panels that are held off after a bad start come back with the switch, or with the next start', () => {
  const db = openInMemoryDatabase();
  const { panels, pushes } = preferencesOf(db);
  const told: boolean[] = [];
  // This listener joins behind the service's own, which the constructor subscribed.
  panels.subscribe((enabled) => told.push(enabled));
  panels.holdOff('safe-mode');
  assert.deepEqual(pushes.at(-1)?.panels, { enabled: false, offReason: 'safe-mode' });
  // The reason lives in the switch's memory alone, so a new switch on the same rows reads the
  // saved choice, here still the fallback true.
  assert.deepEqual(preferencesOf(db).panels.get(), { enabled: true, offReason: null });
  panels.set(true);
  assert.deepEqual(pushes.at(-1)?.panels, { enabled: true, offReason: null });
  panels.set(false);
  // Unlike holdOff, set saves the choice, so this one outlasts the start.
  assert.deepEqual(preferencesOf(db).panels.get(), { enabled: false, offReason: null });
  assert.deepEqual(told, [false, true, false]);
});

test('clearing a panel forgets it alone', () => {
  const { preferences } = preferencesOf();
  const left = { x: 'left', y: 'bottom' } as const;
  preferences.setLayout({
    collapsedPanels: { activity: false, now: true },
    hiddenPanels: { activity: true, now: true },
    placements: { activity: left, now: left },
    arrangement: { left: { top: [], bottom: ['activity', 'now'] }, right: { top: [], bottom: [] } },
    morePick: 'now',
  });
  preferences.setTheme('light');
  assert.equal(preferences.get().layout.morePick, 'now', 'other writes keep the pick');
  // The strict comparison tells a missing key from an undefined one, so morePick has to be gone.
  // In the arrangement 'now' leaves its slot, while the empty slots remain.
  assert.deepEqual(preferences.clearPanel('now'), {
    collapsedPanels: { activity: false },
    hiddenPanels: { activity: true },
    placements: { activity: left },
    arrangement: { left: { top: [], bottom: ['activity'] }, right: { top: [], bottom: [] } },
  });
});

test('keys are kept apart, and a row that is no keymap stays as it is', () => {
  const db = openInMemoryDatabase();
  const { preferences, pushes } = preferencesOf(db);
  const keymap: SavedKeymap = {
    version: 2,
    preset: 'vim',
    keys: { search: [{ key: 'k', meta: true }], settings: [] },
  };
  assert.deepEqual(preferences.setKeymap(keymap), { saved: keymap, unreadable: false });
  // Keys have no push of their own, so the list is still empty after the write.
  assert.deepEqual(pushes, []);
  // The first row isn't JSON at all; the second parses, but lacks the preset and the keys.
  for (const row of ['{not json', '{"version":2}']) {
    db.prepare("UPDATE settings SET value = ? WHERE key = 'keyboard'").run(row);
    assert.deepEqual(preferences.keymap(), { saved: DEFAULT_SAVED_KEYMAP, unreadable: true });
    // Reading falls back to the default without writing it, so the broken row isn't lost.
    assert.equal(db.prepare("SELECT value FROM settings WHERE key = 'keyboard'").get()?.value, row);
  }
});
