/*
 * Checks how command search matches words, builds its rows and steps its selection, all without
 * drawing anything. The tests call the functions directly and compare ids, so the order of the
 * commands counts wherever a whole list is compared.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inLanguage } from '../../../shared/i18n/language.ts';
import { loadLanguage } from '../../../shared/i18n/speakLanguage.ts';
import { panelCommandId } from '../../../shared/keyboard/commands.ts';
import { commandMatches, commandRows, stepSelection } from './commandRows.ts';

// Loaded before the tests are set up, since one of them builds its rows in this language.
await loadLanguage('en-XA');

const idsFor = (query: string, devices = false) =>
  commandRows(query, () => undefined, { offers: { devices } }).map(({ id }) => id);

test('a command is found by the words of its label and by its other words', () => {
  const cases: readonly (readonly [string, readonly string[]])[] = [
    ['release notes', ['whats-new.show']],
    ["show WHAT'S new", ['whats-new.show']],
    ['thread', ['cards.thread', 'cards.thread-new']],
    ['collapse', ['cards.thread']],
    ['reach your macs', []],
    ['release card', []],
  ];
  for (const [query, ids] of cases) assert.deepEqual(idsFor(query), ids, query);
  for (const query of ['new', 'changes', 'version']) assert(idsFor(query).includes('whats-new.show'), query);
  const chat = idsFor('chat');
  // A missing id has index -1 and would pass the comparison by itself, so its presence is asked
  // for as well.
  assert(chat.indexOf('cards.thread') < chat.indexOf('steerwright.reply') && chat.includes('cards.thread'));
  for (const query of ['reach your macs', 'reach your computers']) {
    assert.deepEqual(idsFor(query, true), ['devices.try-again'], query);
  }
  const words = 'release, notes, changes, version';
  assert.deepEqual(
    ['new notes', 'Rélease', 'release card', ''].map((query) =>
      commandMatches("Show what's new", query, words),
    ),
    [true, true, false, true],
  );
  // The label has no spaces and so is a single word, with the typed part at its end. It matches
  // only because such writing is looked for anywhere in a word.
  assert(commandMatches('設定を開く', '開く'));
});

test('a row speaks the current language, is found in English too, and says its key and its refusal', () => {
  const rows = inLanguage('en-XA', () => commandRows('release notes', () => undefined));
  assert.deepEqual(
    rows.map(({ id }) => id),
    ['whats-new.show'],
  );
  // The English query found the row, yet its label stays in the current language.
  assert.notEqual(rows[0]?.label, "Show what's new");
  assert.deepEqual(commandRows('open settings', () => 'Settings is already open').at(0), {
    id: 'settings.open',
    label: 'Open Settings',
    keys: '⌘,',
    refusal: 'Settings is already open',
  });
});

test("panels' commands stand before the projects", () => {
  const board = { id: panelCommandId('now', 'board'), label: () => 'Show the task board' };
  const ids = commandRows('', () => undefined, { panels: [board] }).map(({ id }) => id);
  assert.equal(ids.indexOf(board.id) + 1, ids.indexOf('projects.focus'));
});

test('the selection goes round either end', () => {
  // Each case is count, selected, step and the expected next. For the fifth, (0 - 1 + 3) % 3 gives
  // 2.
  const cases = [
    [0, -1, 1, -1],
    [3, -1, 1, 0],
    [3, -1, -1, 2],
    [3, 2, 1, 0],
    [3, 0, -1, 2],
    [3, 1, 1, 2],
  ] as const;
  for (const [count, selected, step, next] of cases) {
    assert.equal(stepSelection(count, selected, step), next, `${count} ${selected} ${step}`);
  }
});
