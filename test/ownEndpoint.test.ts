/*
 * Sets up a custom model server through the settings form and then talks through it. The endpoint
 * stands on a private address with a certificate from its own authority, so the form has to refuse
 * it until that authority is added and trusted. The model is then chosen and answers a message
 * with the saved key. At the end the endpoint starts to redirect, and neither the new address nor
 * the old server may receive the next message.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openWindow } from './standins/homeWindow.ts';
import { ModelServer } from './standins/modelServer.ts';
import { passChecks, privateAddress, startOwnEndpoint } from './standins/ownEndpoint.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

/**
 * Without a private address on this machine the test is skipped, so the empty fallback further
 * down is there only for the type.
 */
const address = privateAddress();

test("from the form to an answer on a company's own server", { skip: !address }, async (t) => {
  // This has to be set before the home starts, and keeps the catalogue's address on this machine.
  process.env.AMBROVEX_MODEL_CATALOG_URL = 'http://127.0.0.1:9';
  const server = await ModelServer.start();
  t.after(() => server.close());
  passChecks(server, 'Aye, captain.');
  const endpoint = await startOwnEndpoint(t, server, address ?? '');
  const home = await TalkingHome.start(testFolder(t));
  t.after(() => home.core.dispose());
  const { window, person, until, press } = await openWindow(t, home);
  const fill = async (label: string, words: string) => {
    // The lookup is kept as source text and put into later scripts. JSON.stringify turns the label
    // into a valid string literal even if it holds quotes.
    const field = `[...document.querySelectorAll('dialog label')].find((each) =>
      each.textContent === ${JSON.stringify(label)} && each.htmlFor)`;
    await until(field);
    await person.read(`document.getElementById(${field}.htmlFor).focus()`);
    // Inserted text raises the input event that a form listens for, which assigning the field's
    // value would not.
    await person.read(`document.execCommand('insertText', false, ${JSON.stringify(words)})`);
  };

  window.push('amx:keyboard:command', { command: 'settings.open' });
  await press('Intelligence');
  await press('Custom API');
  await fill('Name', 'Harbour');
  await fill('Address', `${endpoint.url}/v1`);
  await fill('API key (or no key)', 'sk-harbour');
  await press('Save');
  // Saving this early must raise an alert in the dialog and leave it open for the steps that
  // follow.
  await until(`document.querySelector('dialog [role=alert]')`);
  await press('Fetch from server');
  // The failure is needed first: it shows that the later fetch succeeds because of the added
  // authority.
  await until(`document.querySelector('dialog').textContent.includes('is not trusted')`);
  await press('Organization certificates');
  await until(`document.querySelector('dialog input[type=file]')`);
  // A script cannot give a file field a path, so a DataTransfer supplies the file list. Assigning
  // it raises no event, hence the change event sent by hand.
  await person.read(`{
    const chosen = new DataTransfer();
    chosen.items.add(new File([${JSON.stringify(endpoint.authority.pem)}], 'ca.pem'));
    const input = document.querySelector('dialog input[type=file]');
    input.files = chosen.files;
    input.dispatchEvent(new Event('change', { bubbles: true }));
    0;
  }`);
  await until(`document.querySelector('dialog').textContent.includes('CN=Harbour CA')`);
  await person.read(`[...document.querySelectorAll('dialog label')].find((each) =>
    each.textContent.startsWith('Trust these')).querySelector('input').click()`);
  await press('Fetch from server');
  await press('harbour-large');
  await press('Save');
  await until(`!document.querySelector('dialog')`);

  const [view] = await home.core.dispatch('amx:accounts:custom:list', []);
  assert.deepEqual(
    [view?.mode, view?.models[0]?.checked, view?.models[0]?.context],
    ['private', true, 128_000],
  );
  const key = `${view?.providerId}/harbour-large`;
  const levels = await home.core.dispatch('amx:models:slots:set', [key, 'medium', true]);
  assert.match(JSON.stringify(levels), /harbour-large/);
  await home.core.dispatch('amx:settings:steerwright-model:set', [
    { provider: view?.providerId ?? '', id: 'harbour-large' },
  ]);
  await home.say('Ahoy?');
  await home.until(() => home.events.some((event) => JSON.stringify(event).includes('Aye, captain.')));
  // On an empty list every() would pass, but the answer awaited just above means that requests
  // were made.
  assert(server.requests.every(({ headers }) => headers.authorization === 'Bearer sk-harbour'));
  window.push('amx:keyboard:command', { command: 'settings.open' });
  await press('Intelligence');
  await until(`document.body.textContent.includes('Ready')`);

  const elsewhere = await ModelServer.start();
  t.after(() => elsewhere.close());
  endpoint.movedTo = elsewhere.url;
  const asked = server.requests.length;
  await home.say('And now?');
  // The refusal may be told on a card or as an event, and either will do.
  await home.until(
    () =>
      JSON.stringify(home.cards).includes('another address') ||
      home.events.some((event) => JSON.stringify(event).includes('another address')),
  );
  // The message went neither to the new address nor through to the model server, whose count
  // stands where it was.
  assert.deepEqual([elsewhere.requests.length, server.requests.length], [0, asked]);
});
