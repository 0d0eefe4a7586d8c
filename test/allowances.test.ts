import assert from 'node:assert/strict';
import { test } from 'node:test';
import { grokHere } from './standins/grokHere.ts';
import { openWindow } from './standins/homeWindow.ts';
import { saveAccounts } from './standins/savedAccounts.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { Vendors } from './standins/vendors.ts';

const SIGN_IN_CARD = 'card-account-sign-in-';

test('work goes on on the account that has allowance left, and its readings outlive the app and the network', async (t) => {
  const { server, folder } = await grokHere(t);
  const vendors = await Vendors.start(t);
  vendors.accounts.set('key-harbour', { left: [30] });
  vendors.accounts.set('key-island', { left: [80] });
  // Each number in left becomes one quota window, so this account shows two meters where the
  // others show one.
  vendors.accounts.set('codex-work', { left: [74, 12] });
  saveAccounts(folder, [
    { id: 'Harbour', providerId: 'xai', key: 'key-harbour' },
    { id: 'Island', providerId: 'xai', key: 'key-island' },
    { id: 'Work', providerId: 'openai-codex', key: 'codex-work', refresh: 'r' },
  ]);
  const home = await TalkingHome.start(folder);
  t.after(() => home.core.dispose());
  const { quota, settings } = home.core.services;
  await home.until(() => home.core.services.accounts.modelsOf('Island').length > 0);
  await home.core.dispatch('amx:settings:steerwright-model:set', [{ provider: 'xai', id: 'grok-4.7' }]);
  // Starting on Harbour is what lets the refusal below strike the account that runs dry.
  settings.setSteerwrightAccount('Harbour');
  await home.core.dispatch('amx:quota:refresh', []);
  const meters = () =>
    quota
      .latest()
      ?.providers.map(({ accountId, status, stale, windows }) => [
        accountId,
        status,
        stale,
        ...windows.map(({ percentRemaining }) => percentRemaining),
      ]);
  assert.deepEqual(meters(), [
    ['Harbour', 'ok', false, 30],
    ['Island', 'ok', false, 80],
    ['Work', 'ok', false, 74, 12],
  ]);
  const { window, person, until, press } = await openWindow(t, home);
  window.push('amx:keyboard:command', { command: 'settings.open' });
  await until(
    `[...document.querySelectorAll('button, a')].find((each) => each.textContent.includes('Intelligence'))`,
  );
  await press('Intelligence');
  // One meter is drawn per window, not per account: 1 for Harbour, 1 for Island and 2 for Work
  // make 4.
  await until(`document.querySelectorAll('.account-meter').length === 4`);

  vendors.accounts.set('key-harbour', { left: [0] });
  // The first request gets the 402 and the next one the greeting, so the two authorization headers
  // below show the same words retried with the other key.
  server.answer({ status: 402, body: { error: { message: 'Your credits are spent.' } } }, 'Aye, captain.');
  await home.say('Ahoy?');
  await home.until(() => home.events.some((event) => event.type === 'steerwright_note'));
  await home.until(() => server.requests.length === 2);
  assert.deepEqual(
    server.requests.map(({ headers }) => headers.authorization),
    ['Bearer key-harbour', 'Bearer key-island'],
  );
  await home.core.dispatch('amx:quota:refresh', []);
  await until(`document.body.textContent.includes('empty now')`);

  vendors.accounts.delete('key-island');
  vendors.accounts.delete('codex-work');
  await home.core.dispatch('amx:quota:refresh', []);
  // The second refresh finds the same two accounts still signed out, and must not raise a second
  // card for either.
  await home.core.dispatch('amx:quota:refresh', []);
  const signIns = () => home.cards.flatMap(({ id }) => (id.startsWith(SIGN_IN_CARD) ? id : []));
  assert.deepEqual(signIns().toSorted(), [`${SIGN_IN_CARD}Island`, `${SIGN_IN_CARD}Work`]);
  await person.press('Escape');
  await press('2 new');
  await until(`document.body.innerText.includes('A provider needs sign in')`);

  vendors.accounts.set('key-new', { left: [90] });
  // The dispatch of the sign-in is awaited while it asks for the key, so the answer has to come
  // from a listener that was set up before it.
  home.core.events.subscribe((...[channel, question]) => {
    if (channel !== 'amx:auth:prompt') return;
    void home.core.dispatch('amx:auth:prompt-reply', [question.promptId, 'key-new']);
  });
  await home.core.dispatch('amx:accounts:sign-in', ['Island', { signInId: 'window-1' }]);
  await home.until(() => signIns().length === 1);
  assert.deepEqual(signIns(), [`${SIGN_IN_CARD}Work`]);
  await home.core.dispatch('amx:quota:refresh', []);
  await home.core.dispose();

  // With the vendors down before the start, the readings that the second home has can come only
  // from the folder.
  vendors.isDown = true;
  const later = await TalkingHome.start(folder);
  t.after(() => later.core.dispose());
  // Providers keep the order in which the accounts were saved, so index 1 is Island, whose last
  // reading was taken just before the first home closed.
  assert.equal((await later.core.dispatch('amx:quota:snapshot', []))?.providers[1]?.stale, false);
  await later.core.services.quota.refresh('startup');
  assert(
    later.cards.some(({ id }) => id === `${SIGN_IN_CARD}Work`),
    'what could not be read has not recovered',
  );
  const again = await openWindow(t, later);
  again.window.push('amx:keyboard:command', { command: 'settings.open' });
  await again.press('Intelligence');
  await again.until(`document.querySelectorAll('.account-meter').length === 2`);
  await again.until(`document.body.textContent.includes('as of just now')`);
});
