/*
 * Plays key presses into a recording window and checks which commands followWindowCommands runs. A
 * press reaches the commands as a "key" event of the window. Some shortcuts run straight from that
 * event; a key meant for when nobody types runs only after the document that got it offers it back
 * through offerWindowKey. The tests share keyedWindow, which gives each its own window, bindings
 * and list of commands that ran.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RecordingWebView } from '../../../test/standins/recordingWebView.ts';
import type { AnyCommandId } from '../../shared/keyboard/commands.ts';
import { resolveBindings } from '../../shared/keyboard/keymap.ts';
import type { OfferedKey } from '../../shared/keyboard/typing.ts';
import { type KeyBinding, presetKeymap } from '../../shared/records/keymap.ts';
import { followWindowCommands } from './windowCommands.ts';

const NOT_TYPING = { when: 'not-typing' } as const;
/**
 * One binding for each behavior under test: a bare letter, a plain chord, a two-key sequence, a
 * chord that may repeat and one whose character changes with Shift.
 */
const KEYS: Readonly<Record<string, readonly KeyBinding[]>> = {
  'settings.open': [{ key: 's', ...NOT_TYPING }],
  'commands.search': [{ key: 'k', ctrl: true }],
  'cards.next': [{ key: 'x', ctrl: true, second: { key: 'ArrowRight' } }],
  'move.down': [{ key: 'n', ctrl: true }],
  'focus.card-reply': [{ key: ']', ctrl: true, shift: true }],
};

/**
 * Builds a new object on each call, even from equal keys; the case where the keys changed relies
 * on that.
 */
const bindingsOf = (keys: typeof KEYS) =>
  resolveBindings(
    {
      ...presetKeymap('legacy'),
      keys: Object.fromEntries(Object.entries(keys).map(([id, own]) => [id, [...own]])),
    },
    'ctrl',
  );

/** A window with keys of the test's own, and a person who presses them in one of its documents. */
async function keyedWindow() {
  const window = await new RecordingWebView().openWindow({ address: 'app-page://window/', title: 'x' });
  let bindings = bindingsOf(KEYS);
  const ran: AnyCommandId[] = [];
  const panels = [{ command: 'panel:notes:add', keys: [{ key: 'F9' }] }] as const;
  const commands = followWindowCommands(window, {
    // Read through a function, so a later rebind reaches commands that are already being followed.
    bindings: () => bindings,
    panels: () => panels,
    run: (command) => ran.push(command),
  });
  // Stands in for the window's own decision to keep a key from the document. A chord without ctrl
  // or shift counts as not holding it, so { key: 'k', ctrl: true } takes Ctrl+k but not k.
  const isTaken = (key: OfferedKey) =>
    window.keys === 'all' ||
    window.keys.some(
      (chord) =>
        chord.key === key.key && Boolean(chord.ctrl) === key.ctrl && Boolean(chord.shift) === key.shift,
    );
  /** Presses a key such as "Ctrl+k", and answers it as a document would offer it. */
  const press = (name: string, more: Partial<OfferedKey> = {}, typed = false): OfferedKey => {
    // Reversed, the key comes first: "Ctrl+Shift+}" gives "}" and the held keys Shift and Ctrl.
    const [key = '', ...held] = name.split('+').reverse();
    const offered = {
      key,
      code: '',
      meta: false,
      ctrl: held.includes('Ctrl'),
      alt: false,
      shift: held.includes('Shift'),
      composing: false,
      repeat: false,
      ...more,
    };
    // The press belongs to the frame that has the focus at this moment. Tests return the same
    // object later as an offer, after the focus may have moved.
    window.tell('key', { press: offered, taken: isTaken(offered), typed, frame: window.focusedFrame });
    return offered;
  };
  const rebind = (keys: typeof KEYS) => {
    bindings = bindingsOf(keys);
  };
  window.focus();
  // tookLast empties the list, so each check sees only what ran since the one before.
  return { window, commands, ran, press, rebind, tookLast: () => ran.splice(0) };
}

test('a window command takes its key from every document, and a held key repeats only what may', async () => {
  const { window, press, tookLast } = await keyedWindow();
  press('Ctrl+k');
  press('Ctrl+k', { repeat: true });
  press('Ctrl+n');
  press('Ctrl+n', { repeat: true });
  press('F9');
  // With Shift held the press names "}" while the binding names "]"; it must still find its
  // command.
  press('Ctrl+Shift+}');
  press('s');
  // Seven presses give five commands: the repeated Ctrl+k runs nothing, and the bare s waits for
  // an offer that never comes.
  assert.deepEqual(tookLast(), [
    'commands.search',
    'move.down',
    'move.down',
    'panel:notes:add',
    'focus.card-reply',
  ]);
  assert(window.keys !== 'all' && !window.keys.some(({ key }) => key === 's'), 'a typed letter stays typed');
});

test('a two-key shortcut waits for its second key and says which may follow', async () => {
  const { window, press, tookLast } = await keyedWindow();
  // Takes the pushes out as it reads them, so the second sequence is compared without the hints of
  // the first.
  const hints = () => window.pushes.splice(0).map(({ payload }) => JSON.stringify(payload));
  const next = '{"keys":[{"key":{"key":"ArrowRight"},"command":"cards.next"}]}';
  press('Ctrl+x');
  press('ArrowRight');
  assert.deepEqual([hints(), tookLast()], [[next, '{"keys":[]}'], ['cards.next']]);
  press('Ctrl+x');
  press('Shift', { shift: true });
  // A wrong second key ends the sequence: the hints are cleared once, and the ArrowRight after it
  // runs nothing.
  press('a');
  press('ArrowRight');
  assert.deepEqual([hints(), tookLast()], [[next, '{"keys":[]}'], []]);
  press('Ctrl+x');
  // Losing the focus also ends the wait for a second key.
  window.blur();
  press('ArrowRight');
  assert.deepEqual(tookLast(), []);
});

test('a key for when nobody types runs once for each press that its own document offers back', async () => {
  const { window, commands, press, rebind, tookLast } = await keyedWindow();
  const offer = commands.offerWindowKey;
  // The presses passed as arguments all happen before the first offer, because arguments are
  // evaluated before the call. A frame of null stands for the page itself.
  const offerAll = (...keys: readonly OfferedKey[]) => {
    for (const key of keys) offer(key, null);
  };
  const opens: readonly AnyCommandId[] = ['settings.open'];
  const cases: Readonly<Record<string, readonly [play: () => void, ran: readonly AnyCommandId[]]>> = {
    'one press, three offers': [
      () => {
        const key = press('s');
        // One press pays for one run, so the second and third offers find nothing left.
        for (let time = 0; time < 3; time += 1) offer(key, null);
      },
      opens,
    ],
    'two presses, three offers': [
      () => {
        const keys = [press('s'), press('s')];
        // Offers the first press once and the second twice; only two runs may follow.
        for (const key of [...keys, ...keys.slice(1)]) offer(key, null);
      },
      [...opens, ...opens],
    ],
    'an offer before its press': [() => offer({ ...press('x'), key: 's' }, null), []],
    'another key first': [() => offerAll(press('x'), press('s')), opens],
    'another key after': [() => offerAll(press('s'), press('x')), opens],
    'a switch after': [() => offerAll(press('s'), press('Shift', { shift: true })), opens],
    'an earlier offer that comes late': [
      () => {
        const [first, second] = [press('s'), press('x')];
        // Offering the later press gives up the earlier one, so s no longer counts when its offer
        // arrives.
        offer(second, null);
        offer(first, null);
      },
      [],
    ],
    'with Control': [() => offer({ ...press('s'), ctrl: true }, null), []],
    'a held key, or one being composed': [
      () => {
        offer(press('s', { repeat: true }), null);
        offer(press('s', { composing: true }), null);
      },
      [],
    ],
    'offered by a script, typed by the person': [() => offer(press('s', {}, true), null), []],
    'offered by another frame': [() => offer(press('s'), 'note'), []],
    'pressed in a frame, offered by the page': [
      () => {
        window.focus('note');
        offer(press('s'), null);
      },
      [],
    ],
    'pressed in a frame, which still has the keyboard': [
      () => {
        window.focus('note');
        offer(press('s'), 'note');
      },
      opens,
    ],
    'pressed in a frame, which lost the keyboard since': [
      () => {
        window.focus('note');
        const key = press('s');
        window.focus();
        press('x');
        // The frame had the focus at the press but not at the offer, and a key has been pressed in
        // the page since.
        offer(key, 'note');
      },
      [],
    ],
    'the frame began another document': [
      () => {
        window.focus('note');
        const key = press('s');
        // A new document in the frame must not use a press that its predecessor received.
        window.tell('document', { frame: 'note' });
        offer(key, 'note');
      },
      [],
    ],
    'another frame began a document': [
      () => {
        const key = press('s');
        // Only the note's document changed, so the page's own press still stands.
        window.tell('document', { frame: 'note' });
        offer(key, null);
      },
      opens,
    ],
    'the page began anew': [
      () => {
        const key = press('s');
        window.tell('document', { frame: null });
        offer(key, null);
      },
      [],
    ],
    'the window lost the keyboard': [
      () => {
        const key = press('s');
        window.blur();
        // Getting the focus back does not bring back a press from before the blur.
        window.focus();
        offer(key, null);
      },
      [],
    ],
    'the keys changed since': [
      () => {
        const key = press('s');
        // The keys are equal but the bindings are a new object, which is enough to drop the
        // waiting press.
        rebind({ ...KEYS });
        offer(key, null);
      },
      [],
    ],
    'much typing since': [
      () => {
        const key = press('s');
        // A single later x leaves s usable, as a case above shows; a hundred of them do not.
        for (let letter = 0; letter < 100; letter += 1) press('x');
        offer(key, null);
      },
      [],
    ],
  };
  for (const [name, [play, ran]] of Object.entries(cases)) {
    // Each case starts with the page focused and ends with a blur, which drops waiting presses
    // before the next case.
    window.focus();
    play();
    assert.deepEqual(tookLast(), ran, name);
    window.blur();
  }
});

test('while a key is recorded, it goes to the keyboard settings alone', async () => {
  const { window, commands, press, tookLast } = await keyedWindow();
  // Pressed before recording starts and offered after it ends, this s must not run.
  const before = press('s');
  await commands.recordWindowKeys(true);
  // Every key is taken while recording, even those without a binding.
  assert.equal(window.keys, 'all');
  const recorded = press('Ctrl+k');
  await commands.recordWindowKeys(false);
  commands.offerWindowKey(before, null);
  assert.deepEqual(tookLast(), []);
  // The press arrives at the page unchanged, and the empty list above shows that Ctrl+k did not
  // also run its command.
  assert.deepEqual(window.pushes.at(-1), { channel: 'amx:keyboard:recorded', payload: recorded });
  press('Ctrl+k');
  assert.deepEqual(tookLast(), ['commands.search']);
});
