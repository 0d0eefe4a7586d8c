/*
 * Tests the path from a key written as text to the command that a press runs: reading and
 * recording chords, refusing or warning about bindings, resolving presets and saved keymaps, and
 * writing menu accelerators. Small helpers turn texts such as "⌃U" into bindings and made-up
 * presses, so that cases can be written as tables. Where a test changes a keymap it works on the
 * copy that `withKeys` returns, so the tests share nothing that changes and don't depend on their
 * order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  DEFAULT_SAVED_KEYMAP,
  type KeyBinding,
  PRESET_IDS,
  presetKeymap,
  readSavedKeymap,
} from '../records/keymap.ts';
import { chordAccelerator, menuAccelerator } from './accelerators.ts';
import { bindingProblem, bindingWarning, keysClash } from './bindingRules.ts';
import { chordOfPress, chordsOverlap, type KeyPress, type KeySystem, pressMatches } from './chords.ts';
import {
  type AnyCommandId,
  COMMAND_IDS,
  type CommandId,
  isMoveCommand,
  KEYBOARD_COMMANDS,
  panelCommandId,
} from './commands.ts';
import {
  type Bindings,
  DEFAULT_BINDINGS,
  droppedCatalogKeys,
  keymapRefusal,
  panelCommandKeys,
  resolveBindings,
  withKeys,
} from './keymap.ts';
import { bindingLabel } from './keyWords.ts';
import { presetKeys } from './presets.ts';
import { boundCommand, commandKeys, nextKeys, type PressContext, runsOnPress } from './resolvePress.ts';
import { parseSuggestedKey } from './suggestedKey.ts';
import { systemKeys } from './systemKeys.ts';

const SYSTEMS: readonly KeySystem[] = ['mac', 'ctrl'];

/** A press of a key by its text, such as "⌃U", and the code of its key where that matters. */
function press(text: string, code = '', rest: Partial<KeyPress> = {}): KeyPress {
  const { key, meta = false, ctrl = false, alt = false, shift = false } = chord(text);
  // `rest` is spread last, so it can replace even the key that was read from the text, as the
  // Space press does further down.
  return { key, code, meta, ctrl, alt, shift, composing: false, repeat: false, ...rest };
}

/**
 * Reads the modifiers with `parseSuggestedKey` but keeps names longer than one character itself:
 * "F1" is parsed in their place and the real name is put back afterwards, so "⇧F6" is read as
 * "⇧F1" and returned with the key "F6". A longer name is therefore not checked here. One-character
 * names are parsed as they stand, and the arrows in `named` then get their full names.
 */
function chord(text: string): KeyBinding {
  const named: Readonly<Record<string, string>> = { '↑': 'ArrowUp', '←': 'ArrowLeft', '→': 'ArrowRight' };
  const name = text.replace(/^[⌘⌃⌥⇧]+/, '');
  const read = parseSuggestedKey(
    text.slice(0, text.length - name.length) + (name.length === 1 ? name : 'F1'),
  );
  assert.ok(read, text);
  return { ...read, key: name.length === 1 ? (named[name] ?? read.key) : name };
}

/** The command that a press runs, if any. */
function commandFor(pressed: KeyPress, context: PressContext, bindings = DEFAULT_BINDINGS) {
  const command = boundCommand(pressed, context, bindings);
  // Both steps must agree: `boundCommand` looks up the press in its context, and `runsOnPress`,
  // which sees only the command and the press, can still hold it back.
  return command && runsOnPress(command, pressed) ? command : undefined;
}

const notTyping = (text: string): KeyBinding => ({ ...chord(text), when: 'not-typing' });

test('a held key repeats only edits and the six moves', () => {
  const repeating = COMMAND_IDS.filter((id) => KEYBOARD_COMMANDS[id].repeat);
  for (const id of repeating) {
    // A repeating command may navigate or close only if it is a move, so a held key can't set off
    // other commands of those kinds again and again.
    assert.ok(isMoveCommand(id) || !['navigate', 'close'].includes(KEYBOARD_COMMANDS[id].risk), id);
  }
  // The list is exact and in the order of `COMMAND_IDS`, so one more repeating move, or a
  // reordering, fails here.
  assert.deepEqual(
    repeating.filter(isMoveCommand),
    ['left', 'down', 'up', 'right', 'page-up', 'page-down'].map((way) => `move.${way}`),
  );
});

test('a press runs the command whose key it is, where that command works', () => {
  // An empty list counts as a change: `resolveBindings` returns it as it is and does not fall back
  // to the preset, which leaves `size.reset` without a key.
  const moved = withKeys(withKeys(DEFAULT_SAVED_KEYMAP, 'message.recall', [chord('⌃R')]), 'size.reset', []);
  // ⌃U now belongs to two commands that never answer in the same place. In a message field it
  // still deletes to the line start, when not typing it opens the settings, and in a context that
  // says neither it runs nothing.
  const shared = withKeys(DEFAULT_SAVED_KEYMAP, 'settings.open', [notTyping('⌃U')]);
  const held = { repeat: true };
  const cases: readonly [KeyPress, PressContext, CommandId | undefined, Bindings?][] = [
    [press('⌃U'), { field: 'reply' }, 'message.delete-to-line-start'],
    [press('⌃U'), { field: 'main-message' }, 'message.delete-to-line-start'],
    [press('⌃U'), { notTyping: true }, undefined],
    [press('↑'), { field: 'main-message' }, 'message.recall'],
    [press('↑'), { field: 'reply' }, undefined],
    [press('↑', '', held), { field: 'main-message' }, undefined],
    [press('⌃U', '', held), { field: 'main-message' }, 'message.delete-to-line-start'],
    [press('⌃U', '', { composing: true }), { field: 'main-message' }, undefined],
    [press('↑'), { field: 'main-message' }, undefined, resolveBindings(moved, 'mac')],
    [press('⌃R'), { field: 'main-message' }, 'message.recall', resolveBindings(moved, 'mac')],
    [press('⌃R'), { field: 'reply' }, undefined, resolveBindings(moved, 'mac')],
    [press('⌘0'), {}, 'size.reset'],
    [press('⌘0'), {}, undefined, resolveBindings(moved, 'mac')],
    [press('⌃U'), { field: 'main-message' }, 'message.delete-to-line-start', resolveBindings(shared, 'mac')],
    [press('⌃U'), { notTyping: true }, 'settings.open', resolveBindings(shared, 'mac')],
    [press('⌃U'), {}, undefined, resolveBindings(shared, 'mac')],
    // A United States keyboard types "}" for this key.
    [press('⇧⌘}', 'BracketRight'), {}, 'cards.next'],
    [press('⌘]', 'BracketRight'), {}, undefined],
    [press('⌃K'), {}, 'commands.search', resolveBindings(DEFAULT_SAVED_KEYMAP, 'ctrl')],
  ];
  for (const [pressed, context, command, bindings] of cases) {
    // Cases without bindings pass undefined, for which `commandFor` uses `DEFAULT_BINDINGS`.
    assert.equal(commandFor(pressed, context, bindings), command, `${JSON.stringify([pressed, context])}`);
  }
  // A command gets no accelerator when it has no key, nor when its only key is limited to not
  // typing.
  assert.equal(menuAccelerator('size.reset', resolveBindings(moved, 'mac')), undefined);
  assert.equal(menuAccelerator('settings.open', resolveBindings(shared, 'mac')), undefined);
});

test('a press is recorded by its letter, its character or its name', () => {
  assert.deepEqual(chordOfPress(press('⌘⇧L', 'KeyL', { key: 'L' })), { key: 'l', meta: true, shift: true });
  assert.deepEqual(chordOfPress(press('⇧]', 'BracketRight')), { key: ']', shift: true });
  // A letter from another alphabet, or the sign that Option makes of a letter, is recorded by the
  // key's code: "л" on KeyK becomes "k", and "≈" on KeyX becomes "x".
  assert.deepEqual(chordOfPress(press('⌘л', 'KeyK')), { key: 'k', meta: true });
  assert.deepEqual(chordOfPress(press('⌥≈', 'KeyX')), { key: 'x', alt: true });
  assert.deepEqual(chordOfPress(press('F6', 'F6')), { key: 'F6' });
});

test('chords overlap where one press would run both', () => {
  // Shift tells letters and named keys apart, but not signs such as "+" and "]". Overlap is also
  // wider than what a single press runs: ⌘] runs nothing in the table above although ⇧⌘] is bound,
  // yet the two overlap here.
  const cases = [
    ['⌃+', '⌃⇧+', true],
    ['⌘⇧]', '⌘]', true],
    ['⌘K', '⌘⇧K', false],
    ['F6', '⇧F6', false],
    ['⌘K', '⌃K', false],
  ] as const;
  for (const [one, other, overlap] of cases) {
    assert.equal(chordsOverlap(chord(one), chord(other)), overlap, `${one} ${other}`);
  }
});

test('a key that has a job of its own is refused with that job', () => {
  const two = (first: KeyBinding, second: string): KeyBinding => ({ ...first, second: chord(second) });
  // An undefined pattern means that the binding is accepted. The answer depends on more than the
  // chord: ⌃N is allowed for `move.down`, whose job it already does, but not for `cards.next`. On
  // the Ctrl system, Ctrl+X is free once limited to not typing, while Ctrl+C is refused even then.
  // Ctrl+V, refused alone, passes as the second key of two, though Escape does not.
  const cases: readonly [KeyBinding, AnyCommandId, KeySystem, RegExp | undefined][] = [
    [{ key: 'Enter' }, 'settings.open', 'mac', /^Enter sends/],
    [{ key: 'Tab' }, 'settings.open', 'mac', /^Tab moves/],
    [{ key: 'Escape' }, 'settings.open', 'mac', /^Escape closes/],
    [chord('⌘←'), 'cards.previous', 'mac', /^⌘←.*arrow keys/],
    [{ key: 'Dead', alt: true }, 'settings.open', 'mac', /accent/],
    [chord('⌘Q'), 'settings.open', 'mac', /^⌘Q quits Ambrovex$/],
    [chord('⌘W'), 'settings.open', 'mac', /^⌘W closes the window$/],
    [chord('⌘⇧Z'), 'settings.open', 'mac', /^⇧⌘Z redoes$/],
    [chord('⌃N'), 'move.down', 'mac', undefined],
    [chord('⌃F'), 'move.right', 'mac', undefined],
    [chord('⌃B'), 'move.left', 'mac', undefined],
    [chord('⌃N'), 'cards.next', 'mac', /^⌃N moves down a line$/],
    [chord('⌃A'), 'settings.open', 'mac', /^⌃A moves to the start of the line$/],
    [chord('⌃X'), 'settings.open', 'ctrl', /^Ctrl\+X cuts$/],
    [notTyping('⌃X'), 'settings.open', 'ctrl', undefined],
    [chord('⌃V'), 'settings.open', 'ctrl', /^Ctrl\+V pastes$/],
    [two(chord('⌃K'), '⌃V'), 'settings.open', 'ctrl', undefined],
    [notTyping('⌃C'), 'settings.open', 'ctrl', /^Ctrl\+C copies$/],
    [chord('F13'), 'cards.minimize', 'mac', undefined],
    [chord('⌥X'), 'settings.open', 'mac', undefined],
    [chord('⌥⇧X'), 'settings.open', 'ctrl', undefined],
    [chord('s'), 'settings.open', 'mac', /not typing/],
    [notTyping('s'), 'settings.open', 'mac', undefined],
    [two(chord('⌘K'), 's'), 'settings.keyboard', 'mac', undefined],
    [two(chord('F6'), 's'), 'settings.keyboard', 'mac', /^A two-key shortcut starts with ⌘ or ⌃/],
    [two(chord('⌃K'), 'u'), 'message.delete-word-before', 'mac', /^Only a command that works anywhere/],
    [{ ...chord('⌘K'), second: { key: 'Escape' } }, 'settings.keyboard', 'mac', /^Escape closes/],
  ];
  for (const [binding, command, system, expected] of cases) {
    // No keys of other commands are handed over, so clashes play no part and only the binding
    // itself is judged.
    const problem = bindingProblem(binding, command, undefined, system);
    const name = `${bindingLabel(binding, system)} for ${command}`;
    if (expected) assert.match(problem ?? '', expected, name);
    else assert.equal(problem, undefined, name);
  }
});

test('a key held with Option alone is warned of for what it stops typing', () => {
  // The second entry is the character that the press typed. "≈" differs from the key and is named
  // in the warning, while a plain "x" gets the general wording.
  const cases = [
    [
      chord('⌥X'),
      '≈',
      'mac',
      '⌥X types “≈”, which no text field will take from this key once it is a shortcut.',
    ],
    [chord('⌥X'), 'x', 'mac', '⌥X will no longer type in any text field once it is a shortcut.'],
    [notTyping('⌥X'), '≈', 'mac', undefined],
    [chord('⌘⌥X'), '≈', 'mac', undefined],
    [chord('⌥X'), 'x', 'ctrl', undefined],
  ] as const;
  for (const [binding, character, system, warning] of cases) {
    assert.equal(bindingWarning(binding, 'settings.open', system, character), warning);
  }
});

test('every preset holds together on every system', () => {
  for (const preset of PRESET_IDS) {
    for (const system of SYSTEMS) {
      const keys = COMMAND_IDS.flatMap((command) =>
        presetKeys(preset, command, system).map((key) => ({ command, key })),
      );
      const name = ({ command, key }: (typeof keys)[number]) =>
        `${preset} on ${system}: ${bindingLabel(key, system)} for ${command}`;
      for (const [place, one] of keys.entries()) {
        assert.equal(bindingProblem(one.key, one.command, undefined, system), undefined, name(one));
        // Looking only at later entries compares each pair once, and it also sets two keys of the
        // same command against each other.
        const clash = keys
          .slice(place + 1)
          .find((other) => keysClash(one.key, one.command, other.key, other.command));
        // Comparing the clash's name instead of a boolean makes a failure carry the labels of both
        // bindings.
        assert.equal(clash && name(clash), undefined, name(one));
      }
      // Installing an untouched preset must neither drop nor alter a key on the way through
      // `resolveBindings`.
      const installed = resolveBindings(presetKeymap(preset), system);
      for (const command of COMMAND_IDS) {
        assert.deepEqual(installed[command], presetKeys(preset, command, system));
      }
    }
  }
  const labels = (command: CommandId, system: KeySystem) =>
    presetKeys('emacs', command, system).map((key) => bindingLabel(key, system));
  // The two systems differ because ⌘ becomes Ctrl on the second one, where Emacs already uses
  // Ctrl+F to move right and Ctrl+G to cancel. Finding therefore moves to Alt+S and F3 there.
  assert.deepEqual(labels('find.open', 'mac'), ['⌘F']);
  assert.deepEqual(labels('find.open', 'ctrl'), ['Alt+S']);
  assert.deepEqual(labels('find.next', 'mac'), ['⌘G']);
  assert.deepEqual(labels('find.next', 'ctrl'), ['F3']);
  assert.deepEqual(labels('cards.next', 'mac'), ['⌃X then →']);
});

test("a key of the person's own takes the preset's, and is told", () => {
  const saved = withKeys(DEFAULT_SAVED_KEYMAP, 'cards.sound', [chord('⌘K')]);
  const installed = resolveBindings(saved, 'mac');
  // The person's ⌘K clashes with the preset's, which `resolveBindings` filters out: one key for
  // `cards.sound`, none for `commands.search`.
  assert.deepEqual([installed['cards.sound'].length, installed['commands.search'].length], [1, 0]);
  assert.deepEqual(droppedCatalogKeys(saved, installed, 'mac'), [
    { command: 'commands.search', keys: [chord('⌘K')] },
  ]);
  // Two keys of the person's own don't displace each other. The ⌘K of `cards.sound` was there
  // before and isn't judged again, so the refusal comes from judging `ambient.play` against it.
  assert.match(
    keymapRefusal(withKeys(saved, 'ambient.play', [chord('⌘K')]), saved, 'mac') ?? '',
    /^⌘K is already the key of “Play or pause the card's sound”$/,
  );
});

test('a keymap from before presets keeps its keys, and a change elsewhere leaves them alone', () => {
  const { saved, unreadable } = readSavedKeymap('{"version":1,"keys":{"cards.minimize":[{"key":"F13"}]}}');
  assert.equal(unreadable, false);
  const changed = withKeys(saved, 'settings.open', [chord('⌘⇧S')]);
  // F13 is found among the keys from before the change, so only the new ⇧⌘S is judged.
  assert.equal(keymapRefusal(changed, saved, 'mac'), undefined);
  assert.equal(commandFor(press('F13'), {}, resolveBindings(changed, 'mac')), 'cards.minimize');
  // A row that can't be read gives the default keymap and sets the flag; it doesn't throw.
  for (const row of ['{not json', '{"version":2,"keys":{}}']) {
    assert.deepEqual(readSavedKeymap(row), { saved: DEFAULT_SAVED_KEYMAP, unreadable: true });
  }
});

test('a prefix is judged as the first key of every shortcut it begins', () => {
  const vim = presetKeymap('vim');
  // Only the prefix differs between the two keymaps, so a refusal can come only from the trial
  // shortcut that `keymapRefusal` builds out of it. Space holds neither ⌘ nor ⌃, so it is tried as
  // a key for when nobody is typing, and passes.
  const refusal = (prefix: KeyBinding) => keymapRefusal({ ...vim, prefix }, vim, 'mac');
  assert.deepEqual([refusal({ key: ' ' }), refusal(chord('⌃T'))], [undefined, undefined]);
  assert.match(refusal({ key: 'Escape' }) ?? '', /^Escape closes/);
  const installed = resolveBindings({ ...vim, prefix: { key: ' ' } }, 'mac');
  // The press starts as "x" and has its key replaced, since the text reader takes no space. Vim's
  // settings shortcut is the prefix and then a comma, so with Space as the prefix it is among the
  // commands still waiting, and it comes first in their order.
  assert.deepEqual(
    nextKeys(press('x', 'Space', { key: ' ' }), { notTyping: true }, commandKeys(installed)).map(
      ({ command }) => command,
    )[0],
    'settings.open',
  );
});

test('where Ctrl is the shortcut key, it stands for both of a Mac', () => {
  // Four keys become two: ⌘K and ⌃K fold into a single Ctrl+K, ⌘⌃F holds both modifiers and is
  // dropped, and ⌘J keeps its condition.
  const both = systemKeys([chord('⌘K'), chord('⌃K'), chord('⌘⌃F'), notTyping('⌘J')], 'ctrl');
  assert.deepEqual(both, [
    { key: 'k', ctrl: true },
    { key: 'j', ctrl: true, when: 'not-typing' },
  ]);
});

test('the first key of two waits for the keys that may follow', () => {
  const bindings = resolveBindings(presetKeymap('emacs'), 'mac');
  const commands = commandKeys(bindings);
  const startsTwoKeys = (...given: Parameters<typeof nextKeys>) => nextKeys(...given).length > 0;
  assert.ok(startsTwoKeys(press('⌃X'), {}, commands));
  assert.ok(!startsTwoKeys(press('⌃J'), {}, commands));
  // The first key alone runs nothing. What `nextKeys` returns holds the second chord as its key,
  // which is why → is matched against it below.
  assert.equal(commandFor(press('⌃X'), {}, bindings), undefined);
  const next = nextKeys(press('⌃X'), {}, commands).find(({ command }) => command === 'cards.next');
  assert.ok(next && pressMatches(press('→'), next.key));
  const vim = commandKeys(resolveBindings(presetKeymap('vim'), 'mac'));
  // Vim's "g" begins shortcuts only while nobody is typing, so without that context it must not
  // start a wait.
  assert.ok(!startsTwoKeys(press('g'), {}, vim) && startsTwoKeys(press('g'), { notTyping: true }, vim));
});

test("a panel's command takes the key it suggests while nobody else has it", () => {
  const [board, find] = [panelCommandId('now', 'board'), panelCommandId('now', 'find')];
  const commands = [
    { id: board, suggestedKey: '⌘B' },
    { id: find, suggestedKey: '⌘K' },
  ];
  const keys = (saved = DEFAULT_SAVED_KEYMAP) =>
    panelCommandKeys(commands, saved, 'ctrl').map((one) => one.keys);
  // On this system ⌘B becomes Ctrl+B, which is free, while ⌘K becomes Ctrl+K, which
  // `commands.search` already has, so the second panel command gets nothing.
  assert.deepEqual(keys(), [[{ key: 'b', ctrl: true }], []]);
  // The person's own keys are gathered before any suggestion is weighed, so `find` keeps Ctrl+B
  // although `board` comes first in the list and suggests the same key.
  assert.deepEqual(keys(withKeys(DEFAULT_SAVED_KEYMAP, find, [chord('⌘B')])), [
    [],
    [{ key: 'b', ctrl: true }],
  ]);
});

test('keys are read from text and written for menus', () => {
  const read = [
    ['⌘⇧K', { key: 'k', meta: true, shift: true }],
    ['F24', { key: 'F24' }],
    ['⌘⌘K', undefined],
    ['F25', undefined],
    ['⌘', undefined],
    ['⌘ ', undefined],
    ['⌘KK', undefined],
  ] as const;
  for (const [text, expected] of read) assert.deepEqual(parseSuggestedKey(text), expected, text);
  // A plus sign joins the parts of an accelerator, so the key "+" itself is written as "Plus".
  const written = [
    ['⌘+', 'Command+Plus'],
    ['⌃⇧U', 'Control+Shift+U'],
    ['⌥↑', 'Alt+Up'],
    ['F6', 'F6'],
  ] as const;
  for (const [text, accelerator] of written) assert.equal(chordAccelerator(chord(text)), accelerator);
  // `size.larger` has two keys, ⌘+ and ⌘=, and the menu shows the first.
  assert.equal(menuAccelerator('size.larger'), 'Command+Plus');
  // A command without a key still has an entry, an empty list, so callers can read its bindings
  // without checking for undefined.
  assert.equal(DEFAULT_BINDINGS['whats-new.show'].length, 0);
});
