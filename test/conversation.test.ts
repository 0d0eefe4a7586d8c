/*
 * Drives the home window as a captain would, with a local server as the model, and compares the
 * text of the page with whole expected strings. One test restarts the app on the same folder to
 * see that the conversation is kept; the other takes the server away and retries on a second one.
 * The constants are source text that is evaluated inside the page, not here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openWindow } from './standins/homeWindow.ts';
import { ModelServer } from './standins/modelServer.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

const FIELD = 'document.querySelector("[data-message-field=main-message]")';
/**
 * Gives one string per round. A bare join() puts a comma between rounds, so two rounds read 'How
 * do the tides run?,And tomorrow?Working…'.
 */
const ROUNDS = '[...document.querySelectorAll(".last-turn-round")].map((round) => round.textContent)';
const PAGE = 'document.querySelector("[data-conversation]")';

test('the captain types, the steerwright answers, and the next start still knows it all', async (t) => {
  const server = await ModelServer.start();
  server.isOllama = false;
  t.after(() => server.close());
  const folder = testFolder(t);
  const first = await TalkingHome.start(folder, `${server.url}/v1`);
  const { until, person, say } = await openWindow(t, first);
  // Held before anything is typed, so the first round stays at work until the release and the
  // second message surely arrives during it.
  const model = server.hold();
  await say('How do the tides run?');
  await until(`${ROUNDS}.join() === 'How do the tides run?Working…'`);
  await model.asked;
  await say('And tomorrow?');
  await until(`${ROUNDS}.join() === 'How do the tides run?,And tomorrow?Working…'`);
  model.release('High water at noon.');
  // The released words belong to the first round. The second gets the server's usual answer.
  await until(`${ROUNDS}.join() === 'How do the tides run?High water at noon.,And tomorrow?Aye.'`);
  assert.equal(await person.read(`${FIELD}.value`), '');
  await first.core.dispose();

  // No model address is passed this time, and both rounds must come from the folder alone.
  const next = await TalkingHome.start(folder);
  t.after(() => next.core.dispose());
  const again = await openWindow(t, next);
  again.window.push('amx:keyboard:command', { command: 'steerwright.reply' });
  // The optional chaining lets the wait begin before the conversation is on the page.
  await again.until(`${PAGE}?.querySelectorAll('[data-round]').length === 2`);
  const words = String(await again.person.read(`${PAGE}.textContent`));
  assert.match(words, /How do the tides run\?High water at noon\..*And tomorrow\?Aye\./);
  // One request for each typed message, so the restart added none.
  assert.equal(server.requests.length, 2, 'nothing is asked again');
});

test('a message that fails says so above the field, and is answered once it is asked again', async (t) => {
  const server = await ModelServer.start();
  const other = await ModelServer.start();
  t.after(() => other.close());
  const home = await TalkingHome.start(testFolder(t), `${server.url}/v1`);
  t.after(() => home.core.dispose());
  const { until, say, press } = await openWindow(t, home);
  // Closed only once the window is open, so the home starts well and the message is the first
  // thing to fail.
  await server.close();
  await say('Are you there?');
  await until(`document.querySelector('[data-response-card]')`);
  // The doubled backslash becomes a single one in the page's own regular expression, where it
  // makes the question mark literal.
  await until(`/^Are you there\\?The server at .* does not answer/.test(${ROUNDS}.join())`);
  await home.seatOn(`${other.url}/v1`);
  await press('Retry');
  // The exact match also shows that the retry answers the same round and adds no second one.
  await until(`${ROUNDS}.join() === 'Are you there?Aye.'`);
});
