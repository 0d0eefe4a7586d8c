/*
 * Follows a new captain from the first key to an answer, and through what happens when a sign-in
 * is refused or an allowance is spent. Each test queues the provider's replies, sends messages,
 * and waits with `turnsEnded`, whose number counts the turns of that home since it started. What a
 * failure holds up is expected to be answered after a new sign-in, with no message sent again. The
 * first test also restarts on the same folder, the second uses the Claude login of this computer,
 * and the third goes through the window.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { StandInClaude } from './standins/claude/standIn.ts';
import { filesWith } from './standins/filesWith.ts';
import { grokHere } from './standins/grokHere.ts';
import { openWindow } from './standins/homeWindow.ts';
import { ModelServer } from './standins/modelServer.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

const SIGN_IN_CARD = 'card-zw-auth';
const PAUSE_CARD = 'card-zw-no-headroom';
/**
 * The three keys differ, so a search through the files can tell which of them is still kept.
 */
const WRONG_KEY = 'xai-wrong-key-1234567890';
const KEY = 'xai-right-key-1234567890';
const OTHER_KEY = 'xai-other-key-1234567890';

/**
 * The provider repeats the wrong key in its error text. That lets the first test check that the
 * key reaches neither the files nor the events by way of an error.
 */
const refusal = (status: number, headers = {}) => ({
  status,
  headers,
  body: { error: { message: `Incorrect API key provided: ${WRONG_KEY}` } },
});

async function startHome(t: TestContext, folder: string): Promise<TalkingHome> {
  const home = await TalkingHome.start(folder);
  t.after(() => home.core.dispose());
  return home;
}

/** Signs in, or in again, as somebody at a window who pastes this key. */
async function signIn({ core }: TalkingHome, key: string, accountId?: string): Promise<string> {
  // Must be in place before the dispatch below, because the prompt comes while that call is still
  // waiting for its key.
  const end = core.events.subscribe((...push) => {
    if (push[0] === 'amx:auth:prompt') void core.dispatch('amx:auth:prompt-reply', [push[1].promptId, key]);
  });
  const options = { signInId: 'window-1' };
  const account = await (accountId === undefined
    ? core.dispatch('amx:accounts:add', ['xai', 'api_key', options])
    : core.dispatch('amx:accounts:sign-in', [accountId, options]));
  // Without this the listener would stay, and would answer the prompt of a later sign-in with this
  // older key.
  end();
  return account.id;
}

/** What stands beside each message, by the message. */
async function replies(home: TalkingHome): Promise<Readonly<Record<string, string | undefined>>> {
  // Keeps the rounds that are messages. Two messages with the same words would share one entry and
  // the later would win, so the tests word each one differently.
  const rounds = (await home.rounds()).flatMap((round) => (round.kind === 'message' ? round : []));
  return Object.fromEntries(
    rounds.map(({ you, reply }) => [you, reply && 'text' in reply ? reply.text : undefined]),
  );
}

test('a key leads to an answer, and what a refused key or a spent allowance holds up is answered later', async (t) => {
  const { server, folder } = await grokHere(t);
  const home = await startHome(t, folder);
  const firstRun = () => home.core.dispatch('amx:app:first-run', []);
  assert.equal((await firstRun()).gateOpen, true);
  const accountId = await signIn(home, WRONG_KEY);
  const { gateOpen, welcomeState, welcomeCardId } = await firstRun();
  assert.deepEqual([gateOpen, welcomeState], [false, 'consumed']);
  // Leaves the welcome card out, so that the comparisons below see just the cards that a failure
  // puts up.
  const cards = () => home.cards.map(({ id }) => id).filter((id) => id !== welcomeCardId);
  assert.equal(home.cards.length, 1, 'the welcome is up');

  server.answer(refusal(401));
  await home.say('How do the tides run?');
  await home.turnsEnded(1);
  assert.deepEqual(cards(), [SIGN_IN_CARD]);
  // Sent while the sign-in is refused: it gets a reply from the home itself, and the provider sees
  // no second request.
  await home.say('Hello?');
  assert.deepEqual(await replies(home), {
    'How do the tides run?':
      'The provider did not accept your sign-in - sign in again. Ambrovex tries again by itself, with your message.',
    'Hello?':
      'Your message is saved. Your steerwright could not reach Grok, which needs you to sign in again.',
  });
  assert.equal(server.requests.length, 1, 'a refused key is not tried again');
  server.answer('High water at noon.');
  // Signs in again to the same account. One turn then answers both waiting messages, so the set of
  // replies shrinks to a single text.
  await signIn(home, KEY, accountId);
  await home.turnsEnded(2);
  assert.deepEqual(new Set(Object.values(await replies(home))), new Set(['High water at noon.']));
  assert.deepEqual([cards(), server.requests.at(-1)?.headers.authorization], [[], `Bearer ${KEY}`]);

  // The `retry-after` value is in seconds, so the allowance stays spent for two hours, far longer
  // than the test runs.
  server.answer(refusal(429, { 'retry-after': '7200' }));
  await home.say('And tomorrow?');
  await home.turnsEnded(3);
  assert.deepEqual(cards(), [PAUSE_CARD]);
  const seat = await home.core.dispatch('amx:settings:steerwright-seat:get', []);
  assert.equal(seat.accountId, accountId);
  await home.core.dispose();

  // A second home on the same folder has only what was saved to go by. It still knows that the
  // allowance is spent and which account has the seat.
  const again = await startHome(t, folder);
  await again.say('Are you there?');
  assert.match(
    (await replies(again))['Are you there?'] ?? '',
    /^Your message is saved\. Your Grok allowance/,
  );
  assert.deepEqual(await again.core.dispatch('amx:settings:steerwright-seat:get', []), seat);
  await assert.rejects(
    again.core.dispatch('amx:settings:steerwright-account:set', ['nobody']),
    /no longer registered/,
  );
  // The three are the refused request, the answered one and the one that hit the limit. The
  // message sent after the restart added none.
  assert.equal(server.requests.length, 3, 'nothing is asked of a spent account');
  await signIn(again, OTHER_KEY, accountId);
  // The count starts anew with the new home, so this is its first turn, brought about by the
  // sign-in and not by another message.
  await again.turnsEnded(1);
  assert.equal((await replies(again))['Are you there?'], 'Aye.');
  await again.core.dispose();
  const store = join(folder, 'accounts', 'xai', accountId, 'auth.json');
  // Each sign-in replaced the key before it, so only the last is left, and only in the account's
  // own file. Both homes are closed by now, so nothing is still being written.
  assert.deepEqual(
    [WRONG_KEY, KEY, OTHER_KEY].map((key) => filesWith(folder, key)),
    [[], [], [store]],
  );
  assert.equal(JSON.stringify([home.events, again.events]).includes(WRONG_KEY), false);
});

test("this computer's Claude login seats the steerwright, and a sign-in renews it", async (t) => {
  const server = await ModelServer.start();
  const client = new StandInClaude(server.url);
  // A copy, because the next line changes `process.env` in place. The original values are put back
  // when the test ends.
  const before = { ...process.env };
  Object.assign(process.env, client.env);
  t.after(async () => {
    process.env = before;
    await server.close();
    client.remove();
  });
  const home = await startHome(t, testFolder(t));
  const options = { signInId: 'window-1' };
  const { id } = await home.core.dispatch('amx:accounts:add', ['anthropic-claude', 'oauth', options]);
  await home.say('How do the tides run?');
  await home.turnsEnded(1);
  assert.deepEqual(await replies(home), { 'How do the tides run?': 'Aye.' });
  const error = { type: 'authentication_error', message: 'invalid bearer token' };
  server.answer({ status: 401, body: { type: 'error', error } });
  await home.say('And tomorrow?');
  await home.turnsEnded(2);
  assert.equal(home.cards.at(0)?.id, SIGN_IN_CARD);
  await home.core.dispatch('amx:accounts:sign-in', [id, options]);
  // The third turn comes from the sign-in alone and answers the message that was refused.
  await home.turnsEnded(3);
  assert.equal((await replies(home))['And tomorrow?'], 'Aye.');
  // The first turn of the newest request still holds the opening question, so the renewed login
  // did not start an empty conversation.
  assert.match(
    server.requests.at(-1)?.turns[0]?.text ?? '',
    /How do the tides run\?/,
    'the conversation goes on',
  );
  assert.equal(
    home.cards.some((card) => card.id === SIGN_IN_CARD),
    false,
  );
});

test('a new captain connects a key, is welcomed and answered, and mends a revoked key from its card', async (t) => {
  const { server, folder } = await grokHere(t);
  const home = await startHome(t, folder);
  const { person, until, type, say, press } = await openWindow(t, home);
  // `JSON.stringify` turns the words into a quoted literal for the page, so quotes inside them
  // cannot break the expression.
  const shows = (words: string) => until(`document.body.innerText.includes(${JSON.stringify(words)})`);
  await press('This computer');
  await press('Connect Grok');
  await press('API key');
  // Typing goes to whatever has the focus, so the key field must have it first.
  await until('document.activeElement.matches("[data-connect-aside] input")');
  await type(KEY);
  await shows('How we work');
  server.answer('High water at noon.');
  await say('How do the tides run?');
  await shows('High water at noon.');

  server.answer(refusal(401));
  await say('And tomorrow?');
  await shows('The provider did not accept your sign-in');
  await press('1 new');
  await shows('A provider needs sign in');
  await press('Open settings');
  await press('Sign in');
  await until('document.activeElement.matches("[data-connect-aside] input")');
  // Queued before the key is typed, because the new key sets off the waiting turn by itself.
  server.answer('An hour later.');
  await type(OTHER_KEY);
  // The three turns are the answered question, the refused one and its second attempt.
  await home.turnsEnded(3);
  await person.press('Escape');
  await shows('An hour later.');
});
