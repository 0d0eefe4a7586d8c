/*
 * Checks which model answers a small decision, and that an outside one is asked only with the
 * captain's consent. A local HTTP service plays the outside model and records the authorization
 * header of each request, so `asked` shows both whether anything left and with which key.
 * `decideOn` puts the same question each time, and the `source` of its answer tells who gave it,
 * with 'adapted/v1' as the answer from inside. The first test gives consent through the settings
 * window, the second through a direct dispatch.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { filesWith } from './standins/filesWith.ts';
import { grokHere } from './standins/grokHere.ts';
import { openWindow } from './standins/homeWindow.ts';
import { saveAccounts } from './standins/savedAccounts.ts';
import { TalkingHome } from './standins/talkingHome.ts';

const KEY = 'key-of-the-captain';

/** Whoever answers small questions outside, and with which keys they were asked. */
async function decisionService(t: TestContext) {
  // Handed out as the live array, so a test sees later requests in it without asking again.
  const asked: (string | undefined)[] = [];
  const vendor = createServer((request, response) => {
    asked.push(request.headers.authorization);
    const kind = { type: 'choice', choice: 'fix', probabilities: {}, confidence: 1 };
    response
      .writeHead(200, { 'content-type': 'application/json' })
      .end(JSON.stringify({ answers: { kind } }));
  });
  // Port 0 lets the system pick a free port, which can be read from `address()` only once the
  // server listens.
  await new Promise<void>((resolve) => vendor.listen(0, '127.0.0.1', resolve));
  t.after(() => vendor.close());
  return { asked, address: `http://127.0.0.1:${(vendor.address() as AddressInfo).port}` };
}

/**
 * Asks one question named `kind` with the options 'fix' and 'unclear'. The service above picks
 * 'fix' whatever it is sent, so the source says more about the route than the value does.
 */
async function decideOn({ core }: TalkingHome) {
  const kind = {
    ...{ instruction: 'Which kind?', abstention: 'unclear', contract: 1 },
    options: ['fix', 'unclear'].map((value) => ({ value, meaning: value })),
  };
  const state = { facts: { title: 'It crashes' } };
  return (await core.services.decisionModels.decide({ purpose: 'kind', use: 'kind' }, state, { kind })).kind;
}

test('an outside model answers only after the captain allowed it, and its key is shown nowhere', async (t) => {
  const { asked, address } = await decisionService(t);
  // Set before the home starts and taken away afterwards, because the environment is shared by all
  // tests in this process.
  process.env.AMBROVEX_JEV_URL = address;
  t.after(() => delete process.env.AMBROVEX_JEV_URL);
  const { folder } = await grokHere(t);
  const home = await TalkingHome.start(folder);
  t.after(() => home.core.dispose());
  const pushed: unknown[] = [];
  // Keeps everything that the core pushes from the start on, so that the key can be searched for
  // in all of it later.
  home.core.events.subscribe((...push) => pushed.push(push));
  const { window, person, until, press } = await openWindow(t, home);
  const decide = () => decideOn(home);
  assert.equal((await decide()).source, 'adapted/v1');

  window.push('amx:keyboard:command', { command: 'settings.open' });
  await press('Intelligence');
  const choice = '[data-setting=decision-model] select';
  await until(`document.querySelector('${choice}')`);
  // The option is found by its words, since the test does not know its value. Setting `value` from
  // a script fires no event, so the change has to be dispatched by hand.
  await person.read(`(() => {
    const choice = document.querySelector('${choice}');
    choice.value = [...choice.options].find((one) => one.textContent === 'Use Jev (Jev)').value;
    choice.dispatchEvent(new Event('change', { bubbles: true }));
  })()`);
  await until(`document.activeElement?.ariaLabel === 'Jev key'`);
  // Choosing the model is not enough: until its key is entered the inside answer stands, and the
  // service has had no request.
  assert.equal((await decide()).source, 'adapted/v1');
  assert.deepEqual(asked, []);
  await person.read(`document.execCommand('insertText', false, '${KEY}')`);
  await person.press('Enter');
  await until(`document.querySelector('${choice}').selectedOptions[0].textContent === 'Jev · Jev · on'`);
  await until(`document.querySelector('.models-summary').textContent.endsWith('decisions Jev')`);
  const { value, source } = await decide();
  // A single entry in `asked` also proves that the two earlier decisions did not go out.
  assert.deepEqual([value, source, asked], ['fix', 'jev/jev', [`Bearer ${KEY}`]]);
  assert.doesNotMatch(JSON.stringify(pushed), new RegExp(KEY));
  // Once saved, the key lies in one file of the data folder and in no other.
  assert.deepEqual(filesWith(folder, KEY), [join(folder, 'decisions', 'keys.json')]);

  await press('Turn off Jev');
  await until(`document.querySelector('${choice}').selectedOptions[0].textContent === 'Use auto'`);
  // Turning the model off already stops it from answering. Removing it is a further step, and the
  // key is gone from the disk after that.
  assert.equal((await decide()).source, 'adapted/v1');
  await press('Remove Jev');
  await until(`document.querySelectorAll('.decision-key').length === 0`);
  assert.deepEqual(filesWith(folder, KEY), []);
});

test('a decision model that an account lists answers once its provider is allowed', async (t) => {
  const { asked, address } = await decisionService(t);
  const { folder } = await grokHere(t);
  saveAccounts(folder, [{ id: 'go', providerId: 'opencode-go', key: KEY }]);
  // Points the provider's base URL at the local service, so the saved account's key is sent there.
  const here = { providers: { 'opencode-go': { baseUrl: `${address}/v1` } } };
  writeFileSync(join(folder, 'auth', 'models.json'), JSON.stringify(here));
  const home = await TalkingHome.start(folder);
  t.after(() => home.core.dispose());
  const { settings, offerings } = await home.core.dispatch('amx:decisions:get', []);
  const model = offerings[0]?.models[0]?.id ?? '';
  const answerer = { kind: 'provider', provider: 'opencode-go', model } as const;
  const allowed = { enabled: true, consentedVersion: 2 };
  // In the first round the consent names another provider than the one set to answer, so the
  // inside answer stands. In the second it names the right one, and the source becomes that
  // provider and model.
  for (const [egress, source] of [
    [{ openrouter: allowed }, 'adapted/v1'],
    [{ 'opencode-go': allowed }, `opencode-go/${model}`],
  ] as const) {
    await home.core.dispatch('amx:decisions:set', [{ ...settings, answerer, egress }]);
    assert.equal((await decideOn(home)).source, source);
  }
  // Two decisions were made but one request arrived, so the round without matching consent sent
  // nothing.
  assert.deepEqual(asked, [`Bearer ${KEY}`]);
});
