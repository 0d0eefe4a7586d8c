/*
 * Works the crew's model settings in a window and compares what it shows with what the core holds.
 * The accounts are saved before the home starts, and a quota refresh then makes their models known
 * and gives the model its slot. From there one model is refused a move from high to medium, moved
 * there, pinned, and looked up again through the picker of the high level. The window's calls for
 * setting slots pass through a handler of the test, which can fail one of them. Each step starts
 * from the state and the focus that the former one left, so the order can't be changed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { grokHere } from './standins/grokHere.ts';
import { openWindow } from './standins/homeWindow.ts';
import { saveAccounts } from './standins/savedAccounts.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { Vendors } from './standins/vendors.ts';

const SOL = { provider: 'openai-codex', id: 'gpt-6.1-sol' };

test("the crew's models are moved, pinned and set by keyboard, and a refused move leaves them where they were", async (t) => {
  const { folder } = await grokHere(t);
  const vendors = await Vendors.start(t);
  vendors.accounts.set('codex-work', { left: [74, 12] });
  vendors.accounts.set('key-harbour', { left: [30] });
  saveAccounts(folder, [
    { id: 'Work', providerId: 'openai-codex', key: 'codex-work', refresh: 'r' },
    { id: 'Harbour', providerId: 'xai', key: 'key-harbour' },
  ]);
  const home = await TalkingHome.start(folder);
  t.after(() => home.core.dispose());
  const { accounts, modelSlots, settings } = home.core.services;
  await home.core.dispatch('amx:quota:refresh', []);
  await home.until(() => ['Work', 'Harbour'].every((id) => accounts.modelsOf(id).length > 0));
  await home.until(() => modelSlots.slotsOf(SOL).length > 0);
  // The level whose move is to fail. The handler below reads it at the time of the call, so the
  // test can switch the refusal on and off while the window stays open.
  let refused: string | undefined;
  const { window, person, until, press } = await openWindow(t, home, {
    'amx:models:slots:set': (...args) => {
      if (args[1] === refused) throw new Error('The record is locked.');
      return home.core.dispatch('amx:models:slots:set', args);
    },
  });
  window.push('amx:keyboard:command', { command: 'settings.open' });
  await press('Intelligence');
  const level = (name: string) => `document.querySelector('[data-level=${name}]')`;
  // Page code for the pill of the model at a level. It comes to undefined where the level isn't
  // drawn or has no such pill, so the same text can be waited for and, negated, shows that the
  // pill is gone.
  const pill = (name: string) =>
    `[...(${level(name)}?.querySelectorAll('.model-pill-face') ?? [])].find((one) => /Sol/i.test(one.textContent))`;
  await until(pill('high'));
  const focused = (words: string) =>
    until(
      `document.activeElement?.textContent.includes(${JSON.stringify(words)}) || document.activeElement?.ariaLabel?.includes(${JSON.stringify(words)})`,
    );
  // Expects the focus two tab stops after the button for the actions. It opens that menu and steps
  // down until the focused entry has exactly the wanted text, so a level without an entry would
  // keep the loop going.
  const move = async (to: string) => {
    await person.press('Shift+Tab');
    await person.press('Shift+Tab');
    await focused('actions');
    await person.press('Enter');
    await focused('Move to');
    while (
      !(await person.read(`document.activeElement.textContent === ${JSON.stringify(`Move to ${to} tasks`)}`))
    ) {
      await person.press('ArrowDown');
    }
    await person.press('Enter');
  };

  await person.read(`${pill('high')}.focus()`);
  await person.press('Enter');
  await focused('for simple tasks');
  refused = 'medium';
  await move('normal');
  await until(
    `document.querySelector('[data-settings-error=model-slots]')?.textContent === 'The record is locked.'`,
  );
  // The handler threw before it passed the call on, so the core still has the old slot, and the
  // pill has to be back at its old level too.
  assert.deepEqual(modelSlots.slotsOf(SOL), ['high']);
  await until(pill('high'));

  refused = undefined;
  // Puts the focus back where the way to the actions begins, as the refused move left it
  // elsewhere.
  await person.read(`document.querySelector('.model-panel [role=switch]').focus()`);
  await move('normal');
  await until(`${pill('medium')} && !${pill('high')}`);
  assert.deepEqual(modelSlots.slotsOf(SOL), ['medium']);
  await person.read(`[...document.querySelectorAll('.model-panel [role=switch]')].at(-1).focus()`);
  await person.press('Enter');
  await until(`${pill('medium')}.textContent.includes('✱')`);
  // A pin names the provider 'codex' where the slot says 'openai-codex'; the model id is the same
  // in both.
  assert.deepEqual(settings.getRoutingSettings().pins, [{ provider: 'codex', id: SOL.id }]);
  await person.press('Escape');
  await until(`!document.querySelector('.model-panel') && document.querySelector('.settings')`);
  await person.read(`${level('high')}.querySelector('.kit-button').focus()`);
  await person.press('Enter');
  await until(`document.activeElement.type === 'search'`);
  // Inserts the words into the focused field as an edit, which fires the input event that setting
  // its value would not.
  await person.read(`document.execCommand('insertText', false, 'sol')`);
  await until(`document.querySelectorAll('.model-picker-model').length > 0`);
  // Two tab stops lead from the search field to the model that Enter then picks.
  await person.press('Tab');
  await person.press('Tab');
  await person.press('Enter');
  await until(pill('high'));
});
