/*
 * Drives the sound control of a window by commands, keys and clicks, and reads the outcome from
 * the states of the page's audio contexts and from the saved look. `look` plays the part of the
 * saved settings: the handlers answer with it and replace it, so it carries over from the first
 * test into the second.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { CALM, PageStage } from '../../../../test/standins/page.ts';
import type { Appearance } from '../../../shared/records/appearance.ts';
import { EMPTY_FIRST_RUN } from '../../../shared/records/firstRun.ts';
import { DEFAULT_SAVED_KEYMAP } from '../../../shared/records/keymap.ts';

let look: Appearance = {
  theme: 'dark',
  ambientPaused: true,
  ambientOwnStyles: [{ id: 'mine', name: 'Mine' }],
};
const stage = new PageStage(CALM, {
  'amx:settings:appearance:get': () => look,
  'amx:settings:appearance:set': (appearance) => {
    look = appearance;
    return appearance;
  },
  'amx:settings:keys:get': () => ({ saved: DEFAULT_SAVED_KEYMAP, unreadable: false }),
  'amx:cards:list': () => [],
  'amx:app:first-run': () => EMPTY_FIRST_RUN,
});
after(() => stage.close());

/** Keeps every audio context that something is connected in. */
const WATCH = `(() => {
  globalThis.sounding = new Set();
  const { connect } = AudioNode.prototype;
  AudioNode.prototype.connect = function (...to) {
    sounding.add(this.context);
    return connect.apply(this, to);
  };
})()`;
/**
 * One context in this state is enough. The text runs in the page, where `sounding` exists only
 * after WATCH has been read.
 */
const inState = (state: string) => `[...sounding].some((context) => context.state === '${state}')`;

test('music plays without a press in the page, pauses while nobody is there, and stops for good when it is told', async () => {
  const { window, person, until } = await stage.open('window');
  const command = (name: string) => window.push('amx:keyboard:command', { command: name });
  await until('document.querySelector("[data-sound-control=off]")');
  // This must come before the play command, since a context is noticed only when something is
  // connected in it from now on.
  await person.read(WATCH);
  command('ambient.play');
  await until(inState('running'));
  assert.deepEqual([look.ambientMusic, look.ambientPaused], [true, false]);

  await person.goAway(true);
  await until(inState('suspended'));
  await person.goAway(false);
  await until(inState('running'));

  command('ambient.choose');
  // The arrow key moves on from the focused choice, so the focus has to be there first.
  await until('document.activeElement.checked');
  await person.press('ArrowDown');
  await until('document.querySelector("[data-ambient-choose]").textContent === "Quiet cove"');
  await person.press('Escape');
  await until('document.activeElement.matches("[data-ambient-choose]")');
  assert.equal(look.ambientStyle, 'quiet-cove');

  await person.click('[data-sound-control] [data-key-command="ambient.play"]');
  await until(inState('suspended'));
  assert.equal(look.ambientMusic, false);
  // The handler replaces `look` whole, so this shows that none of the changes above dropped a
  // field that they didn't touch.
  assert.deepEqual(look.ambientOwnStyles, [{ id: 'mine', name: 'Mine' }]);
  await window.close();
});

test('music that played when the window closed plays on in the next one', async () => {
  // `ambientPaused` is already false here, because the play command of the first test saved it so.
  // With the `true` that `look` begins with, no music would start.
  look = { ...look, ambientMusic: true };
  const { person, until } = await stage.open('window');
  await person.read(WATCH);
  await until(inState('running'));
});
