/*
 * Checks the settings store against in-memory databases, writing raw rows where a test needs data
 * that the store itself wouldn't produce. Reads go through the accessors, and `readRow` then shows
 * whether the text underneath was kept, merged or removed. Each test opens its own database, so no
 * rows carry over between tests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Appearance } from '../../../shared/records/appearance.ts';
import { openInMemoryDatabase } from '../database.ts';
import { readRow, writeRow } from './setting.ts';
import { SettingsStore } from './settingsStore.ts';

/**
 * The look that an empty database answers. The strict `deepEqual` also fails on an extra key, so
 * comparing with this shows that no optional field turns up unsaved.
 */
const PLAIN = { theme: 'dark', washStrength: 0, size: 100, showCrewModelNames: true } as const;

// The rows must be in place before the first read, since that read converts the wash and sets the
// markers that stop a second conversion.
test('the saved wash is read in the meaning it was saved in, once', () => {
  // Without a marker the number is a strength: 100 shows as 58 - 38 = 20, the former default, and
  // so becomes 0, while 50 shows as 58 - 19 = 39. With the opacity marker the number is taken as
  // it is: 20 still becomes 0, but 21 stays. An unknown theme fails the whole row, which gives the
  // defaults.
  const cases: readonly (readonly [rows: Readonly<Record<string, string>>, look: Partial<Appearance>])[] = [
    [{}, PLAIN],
    [{ appearance: '{"theme":"light","washStrength":100}' }, { ...PLAIN, theme: 'light' }],
    [{ appearance: '{"theme":"dark","washStrength":50}' }, { ...PLAIN, washStrength: 39 }],
    [{ appearance: '{"theme":"dark","washStrength":20}', 'wash-opacity-v2': 'true' }, PLAIN],
    [
      { appearance: '{"theme":"dark","washStrength":21}', 'wash-opacity-v2': 'true' },
      { ...PLAIN, washStrength: 21 },
    ],
    [{ appearance: '{"theme":"sepia"}' }, PLAIN],
  ];
  for (const [rows, look] of cases) {
    const db = openInMemoryDatabase();
    for (const [key, value] of Object.entries(rows)) writeRow(db, key, value);
    const settings = new SettingsStore(db);
    assert.deepEqual(settings.getAppearance(), look, JSON.stringify(rows));
    // The second read must not convert again; 39 taken for a strength would come out as 43.
    assert.deepEqual(settings.getAppearance(), look);
    if (rows.appearance === '{"theme":"sepia"}') assert.equal(readRow(db, 'appearance'), rows.appearance);
    // Both numbers would end as 0 if a chosen wash were still converted, so they show that a write
    // settles the meaning.
    for (const washStrength of [20, 100]) {
      settings.setAppearance({ theme: 'dark', washStrength });
      assert.equal(settings.getAppearance().washStrength, washStrength);
    }
  }
});

// The write sets both markers along with the value. Without them the next read would turn the
// chosen 20 into 0.
test('a wash chosen before the first read stays as chosen', () => {
  const settings = new SettingsStore(openInMemoryDatabase());
  settings.setAppearance({ theme: 'light', washStrength: 20 });
  assert.deepEqual(settings.getAppearance(), { ...PLAIN, theme: 'light', washStrength: 20 });
});

test('each field of the look lives in its own row and outlasts writes that leave it out', () => {
  const db = openInMemoryDatabase();
  const settings = new SettingsStore(db);
  // The spaces make a rewrite visible, since `JSON.stringify` would drop them, and `later` is a
  // member that no field here reads.
  const music = '{"on": true, "volume": 65, "later": 1}';
  writeRow(db, 'ambient-music', music);
  settings.setAppearance({ theme: 'dark', ambientStyle: 'of-another-build' });
  // The spread hands the music fields back unchanged, so their row is compared and skipped, and
  // its exact text survives.
  settings.setAppearance({
    ...settings.getAppearance(),
    ambientPlaysWhenAway: true,
    crewGrouping: 'project',
  });
  assert.equal(readRow(db, 'ambient-music'), music);
  settings.setAppearance({ theme: 'light' });
  assert.deepEqual(settings.getAppearance(), {
    ...PLAIN,
    theme: 'light',
    ambientMusic: true,
    ambientVolume: 65,
    ambientStyle: 'of-another-build',
    ambientPlaysWhenAway: true,
    crewGrouping: 'project',
  });
  // Only the volume is given, so it is merged into the saved object beside `on` and `later`. False
  // and `computer` are the values that need no row, so those two rows go.
  settings.setAppearance({
    theme: 'light',
    ambientVolume: 5,
    ambientPlaysWhenAway: false,
    crewGrouping: 'computer',
  });
  assert.equal(readRow(db, 'ambient-music'), '{"on":true,"volume":5,"later":1}');
  assert.equal(readRow(db, 'ambient-away-plays'), undefined);
  assert.equal(readRow(db, 'crew-grouping'), undefined);
  // The first row holds the core fields alone; what has a row of its own must not leak into it.
  assert.deepEqual(
    Object.keys(JSON.parse(readRow(db, 'appearance') ?? '')).sort(),
    Object.keys(PLAIN).sort(),
  );
});

test('leaving out the colour theme, the fonts or the language goes back to the app’s own', () => {
  const settings = new SettingsStore(openInMemoryDatabase());
  const chosen = { colorTheme: 'dracula', fonts: { app: 'Inter', code: 'ui-monospace' }, language: 'de' };
  settings.setAppearance({ theme: 'dark', ...chosen });
  settings.setAppearance({ ...settings.getAppearance(), theme: 'light' });
  assert.deepEqual(settings.getAppearance(), { ...PLAIN, theme: 'light', ...chosen });
  // The last write leaves out the size as well, yet 125 stays: only the colour theme, the fonts
  // and the language go when absent.
  settings.setAppearance({ theme: 'light', size: 125 });
  settings.setAppearance({ theme: 'light' });
  assert.deepEqual(settings.getAppearance(), { ...PLAIN, theme: 'light', size: 125 });
});

test('own themes that this build cannot read stay in their row', () => {
  const db = openInMemoryDatabase();
  const settings = new SettingsStore(db);
  writeRow(db, 'own-color-themes', '{"themes":[{"id":"mine","shape":"round"}]}');
  const look = settings.getAppearance();
  assert.equal(look.ownColorThemes, undefined);
  // The look was read without the themes, so this write has nothing to say about them and must
  // leave their row untouched.
  settings.setAppearance(look);
  assert.equal(readRow(db, 'own-color-themes'), '{"themes":[{"id":"mine","shape":"round"}]}');
});

test('a row that cannot be read answers its default and is left alone; one that lacks fields is filled', () => {
  const db = openInMemoryDatabase();
  const settings = new SettingsStore(db, 'ControlRight');
  for (const key of ['layout', 'dictation', 'runbooks', 'steerwright-model', 'summary-point']) {
    writeRow(db, key, '{not json');
  }
  assert.deepEqual(settings.getLayout(), { collapsedPanels: {}, hiddenPanels: {}, placements: {} });
  assert.deepEqual(settings.getDictation(), { enabled: true, key: 'ControlRight' });
  assert.deepEqual(settings.getRunbookStates(), {});
  assert.equal(settings.getSteerwrightModel(), null);
  assert.equal(settings.getSummaryPoint(), 'automatic');
  assert.equal(readRow(db, 'layout'), '{not json');
  // Valid JSON that merely lacks fields is a different case from broken text: what is there is
  // kept and the rest filled in.
  writeRow(db, 'layout', '{"collapsedPanels":{"now":true}}');
  assert.deepEqual(settings.getLayout(), {
    collapsedPanels: { now: true },
    hiddenPanels: {},
    placements: {},
  });
});

test('choices read back from another store over the same data', () => {
  const db = openInMemoryDatabase();
  const settings = new SettingsStore(db);
  settings.setDictation({ enabled: false, key: 'ControlRight' });
  settings.setSteerwrightBinding({ provider: 'p', id: 'm' }, 'account');
  settings.setAllowancePrices(new Map([['claude/week', 0.5]]));
  settings.setKeymap({ version: 2, preset: 'emacs', keys: { 'settings.open': [] } });
  // The other held key proves that a saved key wins over the one given to the constructor.
  const later = new SettingsStore(db, 'AltRight');
  assert.deepEqual(later.getDictation(), { enabled: false, key: 'ControlRight' });
  assert.deepEqual(
    [later.getSteerwrightModel(), later.getSteerwrightAccount()],
    [{ provider: 'p', id: 'm' }, 'account'],
  );
  assert.deepEqual(later.getAllowancePrices(), new Map([['claude/week', 0.5]]));
  assert.equal(later.getKeymap().saved.preset, 'emacs');
  // A fresh database answers `vim`, so the `emacs` above can only come from the saved row.
  assert.equal(new SettingsStore(openInMemoryDatabase()).getKeymap().saved.preset, 'vim');
});

test('the switch of the runbook "batches" is found under its earlier id until it is chosen anew', () => {
  const db = openInMemoryDatabase();
  const settings = new SettingsStore(db);
  writeRow(db, 'runbooks', '{"queue":false,"sequences":false}');
  assert.deepEqual(settings.getRunbookStates(), { batches: false, sequences: false });
  // The spread carries no `queue`, and the write replaces the whole row, so the earlier id is gone
  // from here on.
  settings.setRunbookStates({ ...settings.getRunbookStates(), batches: true });
  assert.deepEqual(settings.getRunbookStates(), { batches: true, sequences: false });
});
