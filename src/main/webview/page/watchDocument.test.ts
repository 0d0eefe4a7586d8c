/*
 * Hands `watchDocument` a made-up page and one event, and looks at whether the event's default
 * action was prevented. The tables then say which keys and wheel turns the browser may still act
 * on.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pressIsTaken } from './keys.ts';
import { watchDocument } from './watchDocument.ts';

/** Whether a watched document keeps an event from the browser. */
function isKept(type: string, event: object, isMac = false): boolean {
  let kept = false;
  // Key listeners skip events that are not trusted, hence `isTrusted` here. The given event is
  // spread last and may replace these defaults.
  const handled = { isTrusted: true, target: null, stopImmediatePropagation() {}, ...event };
  // `top` is not the page itself, so the watcher treats it as a framed document.
  const page = {
    name: '',
    top: null,
    location: { href: '' },
    document: { hasFocus: () => true },
    getSelection: () => null,
    // The listener runs while it is being registered, so `kept` is settled by the time
    // `watchDocument` returns.
    addEventListener(heard: string, listener: (event: never) => void) {
      if (heard === type)
        Reflect.apply(listener, page, [{ ...handled, preventDefault: () => (kept = true) }]);
    },
  };
  // With no chords to take, a prevented key press can come only from the rule for browser keys.
  watchDocument(page, () => {}, pressIsTaken, [], isMac, 'textarea');
  return kept;
}

test('a window acts on no key of a browser, and on every key that edits text', () => {
  // Cyrillic `т` on `KeyN` counts as `n` and is kept from the browser, while `с` on `KeyC` counts
  // as `c`, a letter left for editing. With Shift just `z` and `v` are left, which lets `Я` on
  // `KeyZ` through.
  const cases: readonly (readonly [keys: string, code: string, kept: boolean])[] = [
    ['Control+n', 'KeyN', true],
    ['Control+т', 'KeyN', true],
    ['F5', 'F5', true],
    ['Shift+Escape', 'Escape', true],
    ['Control+Shift+Delete', 'Delete', true],
    ['Control+c', 'KeyC', false],
    ['Control+с', 'KeyC', false],
    ['Control+м', 'KeyV', false],
    ['Control+Shift+Я', 'KeyZ', false],
    ['Control+Delete', 'Delete', false],
    ['Escape', 'Escape', false],
    ['n', 'KeyN', false],
  ];
  for (const [keys, code, kept] of cases) {
    const held = keys.split('+');
    // `pop` also removes the key from `held`, leaving the modifiers.
    const key = held.pop();
    const [ctrlKey, shiftKey] = [held.includes('Control'), held.includes('Shift')];
    const press = { key, code, ctrlKey, shiftKey, metaKey: false, altKey: false };
    assert.equal(isKept('keydown', press), kept, keys);
  }
});

test('the wheel scrolls, and never enlarges the page', () => {
  assert.deepEqual([isKept('wheel', { ctrlKey: true }), isKept('wheel', { ctrlKey: false })], [true, false]);
});
