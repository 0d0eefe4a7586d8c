import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { filesWith } from './standins/filesWith.ts';
import { grokHere } from './standins/grokHere.ts';
import { openWindow } from './standins/homeWindow.ts';
import { TalkingHome } from './standins/talkingHome.ts';

const KEY = 'key-of-the-captain';

test('an outside model answers only after the captain allowed it, and its key is shown nowhere', async (t) => {
  const asked: (string | undefined)[] = [];
  const vendor = createServer((request, response) => {
    asked.push(request.headers.authorization);
    const kind = { type: 'choice', choice: 'fix', probabilities: {}, confidence: 1 };
    response
      .writeHead(200, { 'content-type': 'application/json' })
      .end(JSON.stringify({ answers: { kind } }));
  });
  await new Promise<void>((resolve) => vendor.listen(0, '127.0.0.1', resolve));
  t.after(() => vendor.close());
  process.env.AMBROVEX_JEV_URL = `http://127.0.0.1:${(vendor.address() as AddressInfo).port}`;
  t.after(() => delete process.env.AMBROVEX_JEV_URL);
  const { folder } = await grokHere(t);
  const home = await TalkingHome.start(folder);
  t.after(() => home.core.dispose());
  const pushed: unknown[] = [];
  home.core.events.subscribe((...push) => pushed.push(push));
  const { window, person, until, press } = await openWindow(t, home);
  const decide = async () => {
    const kind = {
      ...{ instruction: 'Which kind?', abstention: 'unclear', contract: 1 },
      options: ['fix', 'unclear'].map((value) => ({ value, meaning: value })),
    };
    const state = { facts: { title: 'It crashes' } };
    return (await home.core.services.decisionModels.decide({ purpose: 'kind', use: 'kind' }, state, { kind }))
      .kind;
  };
  assert.equal((await decide()).source, 'adapted/v1');

  window.push('amx:keyboard:command', { command: 'settings.open' });
  await press('Intelligence');
  const choice = '[data-setting=decision-model] select';
  await until(`document.querySelector('${choice}')`);
  await person.read(`(() => {
    const choice = document.querySelector('${choice}');
    choice.value = [...choice.options].find((one) => one.textContent === 'Use Jev (Jev)').value;
    choice.dispatchEvent(new Event('change', { bubbles: true }));
  })()`);
  await until(`document.activeElement?.ariaLabel === 'Jev key'`);
  assert.equal((await decide()).source, 'adapted/v1');
  assert.deepEqual(asked, []);
  await person.read(`document.execCommand('insertText', false, '${KEY}')`);
  await person.press('Enter');
  await until(`document.querySelector('${choice}').selectedOptions[0].textContent === 'Jev · Jev · on'`);
  await until(`document.querySelector('.models-summary').textContent.endsWith('decisions Jev')`);
  const { value, source } = await decide();
  assert.deepEqual([value, source, asked], ['fix', 'jev/jev', [`Bearer ${KEY}`]]);
  assert.doesNotMatch(JSON.stringify(pushed), new RegExp(KEY));
  assert.deepEqual(filesWith(folder, KEY), [join(folder, 'decisions', 'keys.json')]);

  await press('Turn off Jev');
  await until(`document.querySelector('${choice}').selectedOptions[0].textContent === 'Use auto'`);
  assert.equal((await decide()).source, 'adapted/v1');
  await press('Remove Jev');
  await until(`document.querySelectorAll('.decision-key').length === 0`);
  assert.deepEqual(filesWith(folder, KEY), []);
});
