/*
 * Checks small shared records and helpers against worked examples: device names, version lines for
 * the model, diagnostics, saved keymaps, sign-in hosts and batch ownership. The tests hold no
 * state between them and can run in any order. What they share is the German texts, loaded once
 * before the first test is registered. Most tests pair accepted input with near misses, so
 * loosening or tightening a rule shows up here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inLanguage } from '../i18n/language.ts';
import { loadLanguage } from '../i18n/speakLanguage.ts';
import { ownsBatches } from './batch.ts';
import { deviceNameSchema } from './device.ts';
import { appVersionLine, servedAwayWord } from './deviceForModel.ts';
import { DIAGNOSTIC_EVENTS, diagnosticDataViolation } from './diagnostics.ts';
import { forgeSignInHost, forgeSignInTarget } from './forgeSignIn.ts';
import { readSavedKeymap } from './keymap.ts';
import { resetAnswerSchema } from './reset.ts';
import { DELIVERIES } from './workShape.ts';

await loadLanguage('de');

test("a device's name is what can be shown on one line", () => {
  // Outer spaces are trimmed, but the zero-width joiner inside the emoji has to survive, so a ban
  // on every invisible character would fail here.
  assert.equal(deviceNameSchema.parse('  Studio 👩‍💻 '), 'Studio 👩‍💻');
  // The limit of 64 doesn't count bytes: these 64 characters take 192 bytes in UTF-8 and still
  // pass.
  assert.equal(deviceNameSchema.parse('船'.repeat(64)), '船'.repeat(64));
  // Three spaces fail because nothing is left after trimming. The last two hold a right-to-left
  // override and a zero-width space, which can't be seen in a name.
  for (const name of ['', '   ', 'a'.repeat(65), 'a\nb', 'a\tb', 'a\u202eb', 'a\u200bb']) {
    assert.equal(deviceNameSchema.safeParse(name).success, false, JSON.stringify(name));
  }
});

test('a model reads English of devices, whatever the captain reads', () => {
  const lines = inLanguage('de', () => [
    servedAwayWord(true, true),
    servedAwayWord(true, false),
    appVersionLine({ isPhone: true }, undefined, '0.2.0'),
    appVersionLine({ isPhone: false }, undefined, '0.2.0'),
    appVersionLine({ isPhone: false }, '0.2.0', '0.2.0'),
    appVersionLine({ isPhone: false }, '0.1.31', '0.2.0'),
    appVersionLine({ isPhone: false }, 'dev', '0.2.0'),
    appVersionLine({ isPhone: false }, 'dev', 'dev'),
  ]);
  // Versions are compared by number, so 0.1.31 is older than 0.2.0. "dev" has no order: it is only
  // stated, or called the same when both sides say it.
  assert.deepEqual(lines, [
    'updating',
    'connecting',
    'Its app did not say its version.',
    'Its app has an older Ambrovex, too old to say its version.',
    'Its app has Ambrovex 0.2.0, as this computer does.',
    "Its app has Ambrovex 0.1.31, older than this computer's.",
    'Its app has Ambrovex dev.',
    'Its app has Ambrovex dev, as this computer does.',
  ]);
});

test('diagnostics carry code words, switches and numbers, and never a text', () => {
  assert.equal(diagnosticDataViolation('app_launch', { version: '0.2.0-alpha.1' }), null);
  assert.equal(
    diagnosticDataViolation('main_agent_turn_end', { trigger: 'captain', version: '1.0.0' }),
    null,
  );
  // "toString" is here because every plain object inherits it: an event has to be looked up among
  // the table's own names.
  const refused: [string, Record<string, unknown>][] = [
    ['conversation', {}],
    ['toString', {}],
    ['app_launch', { text: 'hello' }],
    ['app_launch', { version: 'my own words' }],
    ['main_agent_turn_end', { trigger: 'fix the login' }],
    ['main_agent_turn_end', { trigger: 'captain', prompt: 'x' }],
    ['main_agent_turn_end', { failed: 'yes' }],
  ];
  for (const [name, data] of refused) assert.ok(diagnosticDataViolation(name, data), JSON.stringify(data));
  const values = Object.values(DIAGNOSTIC_EVENTS).flatMap((spec) =>
    Object.values(spec).flatMap((field) => ('values' in field ? [...field.values] : [])),
  );
  assert.ok(values.every((value) => /^[a-z][a-z0-9_]{0,31}$/.test(value)));
});

test('a saved keymap reads as itself, as one from before presets, or as unreadable', () => {
  const keys = { 'cards.done': [{ key: 'F13' }] };
  // Strings pass through raw, so that broken JSON reaches the reader as it is.
  const read = (row: unknown) => readSavedKeymap(typeof row === 'string' ? row : JSON.stringify(row));
  assert.deepEqual(read({ version: 2, preset: 'vim', keys }), {
    saved: { version: 2, preset: 'vim', keys },
    unreadable: false,
  });
  // Version 1 had no preset: its keys are kept and "legacy" is filled in.
  assert.deepEqual(read({ version: 1, keys }).saved, { version: 2, preset: 'legacy', keys });
  // A missing preset or an unknown version makes the whole row unreadable, and even well-formed
  // keys are dropped.
  for (const row of ['{not json', { version: 2, keys: {} }, { version: 9, preset: 'vim', keys }]) {
    assert.deepEqual(read(row), { saved: { version: 2, preset: 'legacy', keys: {} }, unreadable: true });
  }
});

test('small records tell hosts, batches and answers apart', () => {
  assert.deepEqual(
    [{ kind: 'github' }, { kind: 'gitlab', host: 'git.example.com' }, { kind: 'google' }].map(
      forgeSignInHost,
    ),
    ['github.com', 'git.example.com', undefined],
  );
  // Only a known kind before the first colon is split off; otherwise the colon belongs to the
  // port, as in "git.test:8443".
  assert.deepEqual(
    ['github.com', 'gitlab:code.test', 'github-enterprise:git.test:8443', 'git.test:8443'].map(
      forgeSignInTarget,
    ),
    [
      { host: 'github.com' },
      { host: 'code.test', kind: 'gitlab' },
      { host: 'git.test:8443', kind: 'github' },
      { host: 'git.test:8443' },
    ],
  );
  // The expected answers follow the order of DELIVERIES, so adding or moving a delivery changes
  // this list.
  assert.deepEqual(
    DELIVERIES.map((way) => ownsBatches(way, { forgeKind: 'gitlab' })),
    [false, true, false],
  );
  assert.deepEqual(
    ['github', 'bitbucket', 'git', null].map((forgeKind) => ownsBatches('queue-pr', { forgeKind })),
    [true, true, false, false],
  );
  assert.ok(resetAnswerSchema.safeParse({ outcome: 'kept' }).success);
  assert.ok(!resetAnswerSchema.safeParse({ outcome: 'kept', more: 1 }).success);
});
