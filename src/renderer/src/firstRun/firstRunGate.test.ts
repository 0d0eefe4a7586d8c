/*
 * Plays the first-run gate in a staged page, with plain functions answering for the app, and
 * checks when the gate stands, when the message field opens and where the focus lands. The answers
 * share variables with the test bodies, so a sign-in or a recheck changes what the next
 * `amx:app:first-run` reply says. The steps depend on their order: keys go to whatever holds the
 * focus, so the tests wait with `until` for the page to get there before they go on.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CALM, PageStage } from '../../../../test/standins/page.ts';
import type { HomeAnswers } from '../../../../test/standins/standInHome.ts';
import type { AccountView } from '../../../shared/records/account.ts';
import type { CustomApiView } from '../../../shared/records/customApi.ts';
import { NEW_FIRST_RUN } from '../../../shared/records/firstRun.ts';
import { presetKeymap } from '../../../shared/records/keymap.ts';
import {
  DEFAULT_LOCAL_ORCHESTRATOR_SETTING,
  type LocalOrchestratorSetting,
} from '../../../shared/records/steerwrightSeat.ts';

const ACCOUNT: AccountView = {
  id: 'a',
  providerId: 'xai',
  kind: 'api_key',
  label: 'Personal',
  enabled: true,
  createdAt: 0,
  connected: true,
  pinned: false,
};

test('a first start leads from the question to a key, and then to the message', async (t) => {
  // The answers below read these at each call. `gateOpen` is true while `accounts` is empty and
  // `local` is not enabled, so filling the one or enabling the other closes the gate.
  let accounts: AccountView[] = [];
  let local: LocalOrchestratorSetting = DEFAULT_LOCAL_ORCHESTRATOR_SETTING;
  let signInId = '';
  // Holds back the answer to `amx:accounts:add` until a key has been sent, as a real sign-in would
  // wait for the person.
  const typed = Promise.withResolvers<string>();
  // Stays unresolved until the test releases it, which leaves time to look at the page between the
  // sign-in and the welcome.
  const fence = Promise.withResolvers<{ ok: true }>();
  const answers: HomeAnswers = {
    'amx:settings:keys:get': () => ({ saved: presetKeymap('vim'), unreadable: false }),
    'amx:cards:list': () => [],
    'amx:app:first-run': () => ({
      ...NEW_FIRST_RUN,
      gateOpen: accounts.length === 0 && !local.enabled,
      untouched: true,
    }),
    'amx:app:fence': () => fence.promise,
    'amx:accounts:list': () => accounts,
    'amx:accounts:providers': () =>
      ['xai', ...'abcdefgh'].map((id) => ({ id, name: `Grok ${id}`, signIn: ['oauth', 'api_key'] })),
    'amx:settings:local-orchestrator:get': () => local,
    'amx:settings:local-orchestrator:set': (setting) => {
      // Stored before the push, so that a window that asks again because of it already gets the
      // new setting.
      local = setting;
      // `page` is a constant declared further down. Reading it here works because this answer runs
      // only after a click, when the page is open.
      page.window.push('amx:models:changed', { ok: true });
      return setting;
    },
    'amx:accounts:add': async (providerId, _type, options) => {
      // The window chooses this id, and the prompt must carry the same one to belong to its
      // sign-in.
      signInId = options?.signInId ?? '';
      const question = { promptId: 'p', providerId, message: 'Paste your Grok key.' };
      // A prompt for some other sign-in comes first, and of kind `text`. Were the window to take
      // it, the check for a `password` input below would fail.
      page.window.push('amx:auth:prompt', { kind: 'text', ...question, signInId: 'another window' });
      page.window.push('amx:auth:prompt', { kind: 'secret', ...question, signInId });
      await typed.promise;
      // The account is in the list before the push, for the same reason as the local setting
      // above.
      accounts = [ACCOUNT];
      page.window.push('amx:models:changed', { ok: true });
      return ACCOUNT;
    },
    'amx:auth:prompt-reply': (_id, key) => {
      typed.resolve(key ?? '');
      return { ok: true };
    },
    'amx:devices:join': () => {
      // The test waits for the words "isn't here yet" on the `elsewhere` choice, so this message
      // and that check have to change together.
      throw new Error("This part of Ambrovex isn't here yet.");
    },
  };
  const stage = new PageStage(CALM, answers);
  t.after(() => stage.close());
  const page = await stage.open('window', '', { width: 960, height: 640 });
  const { person, until } = page;

  // Gives the source of an expression that is evaluated in the page, not an element, so callers
  // can append to it.
  const choice = (step: string) => `document.querySelector('[data-gate-choice="${step}"]')`;
  await until(`${choice('elsewhere')}?.textContent.includes("isn't here yet")`);
  // The click is made on purpose although the choice leads nowhere: the gate must still stand
  // afterwards, with the message field disabled.
  await person.click('[data-gate-choice="elsewhere"]');
  assert.equal(await person.read(`${choice('elsewhere')}.ariaDisabled`), 'true', 'nothing leads nowhere');
  assert.equal(await person.read('document.querySelector("textarea").disabled'), true);
  assert.equal(
    await person.read('document.querySelector(".window-stage").inert'),
    true,
    'no card is in the way',
  );
  await person.click('[data-gate-choice="here"]');
  await until('document.activeElement.tagName === "H1"');
  await until('document.querySelector("[data-connect-provider=xai]")');
  await person.click('[data-connect-provider="xai"]');
  await until('document.activeElement.dataset.connectMethod');
  const band = 'document.querySelector(".gate-band")';
  // Equal heights mean that nothing in the band overflows, here with nine providers answered
  // (`xai` and one for each letter from a to h) and a window 640 high.
  await until(`${band}.scrollHeight === ${band}.clientHeight`);
  // Cancelling must give the focus back to the provider that opened the aside, so that someone at
  // the keyboard doesn't lose their place.
  await person.click('[data-connect-aside] [data-variant=ghost]');
  await until('document.activeElement.dataset.connectProvider === "xai"');
  await person.click('[data-connect-provider="xai"]');
  await until('document.querySelector("[data-connect-method=api_key]")');
  await person.click('[data-connect-method="api_key"]');
  await until('document.activeElement.matches("[data-connect-aside] input")');
  assert.equal(await person.read('document.activeElement.type'), 'password');
  for (const letter of 'secret') await person.press(letter);
  await person.press('Enter');
  // Resolved by the prompt's reply, so this proves that the whole key arrived and not just that
  // the input took it.
  assert.equal(await typed.promise, 'secret');

  await until('!document.querySelector("[data-connect-aside]")');
  assert.equal(
    await person.read('document.querySelector("textarea").disabled'),
    true,
    'the message waits for the welcome, which is on its way',
  );
  const said = { title: 'Welcome', body: '<p>Aboard.</p>', meta: '', actions: [] } as const;
  const welcome = {
    id: 'welcome',
    author: 'steerwright',
    priority: 30,
    createdAt: 1,
    status: 'ready',
  } as const;
  // The card is sent before the fence is released, so the welcome has already gone out when the
  // gate is let go.
  page.window.push('amx:cards', [{ ...welcome, ...said }]);
  fence.resolve({ ok: true });
  await until('!document.querySelector("[data-first-run-gate]")');
  await until('document.querySelector("[data-stage-entry=shown] [data-drawn=true]")');
  await until('document.activeElement.dataset.messageField === "main-message"');
  assert.equal(await person.read('document.querySelector(".window-stage").inert'), false);

  // With no account and the local setting still not enabled, `gateOpen` is true again and the gate
  // comes back for the second way through.
  accounts = [];
  page.window.push('amx:models:changed', { ok: true });
  await until(choice('here'));
  await person.click('[data-gate-choice="here"]');
  await until('document.querySelector("[data-connect-provider=local]")');
  await person.click('[data-connect-provider="local"]');
  await until('document.activeElement.matches(".local-seat input")');
  // One letter is enough to fill the focused field. Enter then saves, and the gate gives way to
  // the message field through `local` instead of an account.
  await person.press('x');
  await person.press('Enter');
  await until('document.activeElement.dataset.messageField === "main-message"');
});

test('a connection that was not checked is named in place of a subscription, and a failure stands there', async (t) => {
  const view = { accountId: 'own', label: 'Harbour', enabled: true, baseUrl: 'https://models.example/v1' };
  // Taken from the front, one for each recheck: the first is rejected and leaves `isChecked`
  // false, the second has no failure and sets it to true.
  const failures: ('key-rejected' | undefined)[] = ['key-rejected', undefined];
  let isChecked = false;
  const stage = new PageStage(CALM, {
    'amx:cards:list': () => [],
    'amx:accounts:list': () => [],
    'amx:accounts:providers': () => [{ id: 'xai', name: 'Grok', signIn: ['api_key'] }],
    'amx:settings:local-orchestrator:get': () => null,
    'amx:app:first-run': () => ({
      ...NEW_FIRST_RUN,
      ...{ gateOpen: !isChecked, untouched: true },
      ...(!isChecked && { freshCheck: { accountId: 'own', label: 'Harbour', models: ['large', 'small'] } }),
    }),
    'amx:accounts:custom:recheck': () => {
      // `isChecked` follows from the failure, and the first-run answer follows from `isChecked`: a
      // recheck that succeeds both closes the gate and drops `freshCheck`.
      const failure = failures.shift();
      isChecked = failure === undefined;
      return { ...view, models: [{ id: 'large', checked: isChecked, failure }] } as unknown as CustomApiView;
    },
  });
  t.after(() => stage.close());
  const { person, until } = await stage.open('window', '', { width: 960, height: 640 });
  const ask = 'document.querySelector("[data-fresh-check=own]")';
  await until(`${ask}?.closest(".gate-band").querySelector("h1").textContent.includes("Harbour")`);
  await until('document.querySelector("[data-connect-provider=xai]")');
  await person.click('[data-fresh-check] button');
  // The alert begins with the id of the model that failed, taken from the recheck's answer.
  await until(`${ask}.querySelector("[role=alert]")?.textContent.startsWith("large: ")`);
  await person.click('[data-fresh-check] button');
  await until('!document.querySelector("[data-first-run-gate]")');
});
