import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Core } from '../src/core/index.ts';
import { createPiSessionFactory } from '../src/core/pi/sessionFactory.ts';
import type { SessionEvent } from '../src/core/session/contract.ts';
import { filesWith } from './standins/filesWith.ts';
import { grokHere } from './standins/grokHere.ts';
import { testCore, testHost } from './standins/testCore.ts';

const KEY = 'xai-1234567890abcdefghij';

/** A window that answers every question of a sign-in with the same words, or cancels it. */
function windowOf(core: Core, answer: string | null) {
  // Channels are noted before the filter below, so the caller can also check for pushes that have
  // nothing to do with sign-in.
  const heard: string[] = [];
  const end = core.events.subscribe((...push) => {
    const [channel, payload] = push;
    heard.push(channel);
    if (channel !== 'amx:auth:prompt') return;
    assert.equal(payload.signInId, 'window-1');
    // The reply is not awaited, since the sign-in that sent this prompt is itself still waiting
    // for it. A null answer cancels.
    void core.dispatch('amx:auth:prompt-reply', [payload.promptId, answer]);
  });
  return { heard, end };
}

/**
 * Opens a fresh session on the account's own runtime, asks one question and returns all that the
 * session reported. A refusal by the provider is therefore found among the events as turn_failed.
 */
async function ask(core: Core, accountId: string, folder: string): Promise<readonly SessionEvent[]> {
  const session = await createPiSessionFactory({ agentDir: join(folder, 'agent') }).open({
    role: 'question',
    owner: 'test',
    binding: { backend: 'pi', runtime: await core.services.accounts.runtimeFor(accountId), accountId },
    model: { provider: 'xai', id: 'grok-4.7' },
    instructions: { base: 'Answer.' },
    cwd: folder,
    tools: [],
  });
  // Listening starts before the prompt, so no event of the turn is missed.
  const events: SessionEvent[] = [];
  session.subscribe((event) => events.push(event));
  await session.prompt('Ahoy?');
  session.dispose();
  return events;
}

test('a key becomes an account that answers, and lies nowhere but in its store', async (t) => {
  const { server, folder } = await grokHere(t);
  const host = testHost(folder);
  const core = await testCore(t, host);
  const { heard, end } = windowOf(core, KEY);
  const options = { signInId: 'window-1' };
  // The first name would climb out of the accounts folder if it were used as part of a path; both
  // must be refused by name.
  for (const provider of ['../../../escaped', 'cursor']) {
    await assert.rejects(
      core.dispatch('amx:accounts:add', [provider, 'api_key', options]),
      /can be connected/,
    );
  }
  const account = await core.dispatch('amx:accounts:add', ['xai', 'api_key', options]);
  // This window answers with the first key, so it stops listening before another sign-in can ask.
  end();
  assert.deepEqual([account.label, account.connected, account.kind], ['Personal', true, 'api_key']);
  assert(heard.includes('amx:models:changed'));
  const { models } = await core.dispatch('amx:models:slots:get', []);
  assert.deepEqual(models.find(({ id }) => id === 'grok-4.7')?.slots, ['medium']);

  server.answer('Aye, captain.');
  const answered = await ask(core, account.id, folder);
  assert(answered.some((event) => event.type === 'turn_closed' && event.text === 'Aye, captain.'));
  // The server saw the key itself in the last request, which proves that the stored key is the one
  // used.
  assert.equal(server.requests.at(-1)?.headers.authorization, `Bearer ${KEY}`);

  // The provider's error repeats the key, so the checks of the feed and the files below also cover
  // text that came from outside.
  const words = { error: { message: `Incorrect API key provided: ${KEY}` } };
  // Answers are used in order: the first question below meets the 401, the next one the 429 with
  // its wait of 7200 seconds, two hours.
  server.answer(
    { status: 401, body: words },
    { status: 429, body: words, headers: { 'retry-after': '7200' } },
  );
  const refused = (await ask(core, account.id, folder)).find((event) => event.type === 'turn_failed');
  assert.match(refused?.error ?? '', /401/);
  const spent = (await ask(core, account.id, folder)).find((event) => event.type === 'turn_failed');
  // Besides checking, the assertion narrows the type, so cutOff can be passed on below.
  assert(spent?.cutOff, 'a spent allowance is typed');
  core.services.accounts.noteCutOff(account.id, spent.cutOff);
  const feed = await core.dispatch('amx:feed:recent', []);
  assert(!JSON.stringify(feed).includes(KEY));
  // The first core ends before a second one starts on the same host and folder.
  await core.dispose();

  const again = await testCore(t, host);
  const [held] = await again.dispatch('amx:accounts:list', []);
  // The cut-off was noted in the first core, so finding it here shows that it was kept on disk.
  // With the only account spent, no model is available.
  assert.equal(held?.cutOff?.class, 'no_headroom');
  assert.deepEqual(again.services.accounts.availableModels(), []);
  // Signing in again keeps the account's id but replaces its key, and the old cut-off must not
  // hold for the new one.
  const anew = windowOf(again, 'xai-another-key-0987654321');
  await again.dispatch('amx:accounts:sign-in', [account.id, options]);
  anew.end();
  assert.equal(
    again.services.accounts.servesSync(account.id),
    true,
    'nothing says that the new key is spent',
  );
  // The replaced key must be gone from every file, while the new one lies in exactly one.
  assert.deepEqual(filesWith(folder, KEY), []);
  assert.deepEqual(filesWith(folder, 'xai-another-key'), [
    join(folder, 'accounts', 'xai', account.id, 'auth.json'),
  ]);

  await again.dispatch('amx:accounts:disconnect', [account.id]);
  assert.deepEqual(filesWith(folder, 'xai-another-key'), []);
  assert.deepEqual(await again.dispatch('amx:accounts:list', []), []);
});

// Covers two ways out: a null reply to the prompt, and a stop sent by sign-in id while the prompt
// is open. Both end with the same message.
test('a sign-in that the window cancels or stops leaves nothing', async (t) => {
  const { folder } = await grokHere(t);
  const core = await testCore(t, testHost(folder));
  const add = () => core.dispatch('amx:accounts:add', ['xai', 'api_key', { signInId: 'window-1' }]);
  const cancelling = windowOf(core, null);
  await assert.rejects(add(), { message: 'Sign in cancelled' });
  // Without this, the first window would still answer the second prompt with null, and the stop
  // would not be what ended it.
  cancelling.end();
  core.events.subscribe((...[channel]) => {
    if (channel === 'amx:auth:prompt') void core.dispatch('amx:auth:stop', ['window-1']);
  });
  await assert.rejects(add(), { message: 'Sign in cancelled' });
  await core.dispose();
  // The accounts folder itself must exist, since readdirSync throws otherwise, but it holds
  // nothing.
  assert.deepEqual(readdirSync(join(folder, 'accounts')), []);
});

test('what is asked of accounts is answered for windows, and refused in plain words', async (t) => {
  const { folder } = await grokHere(t);
  const core = await testCore(t, testHost(folder));
  const providers = await core.dispatch('amx:accounts:providers', []);
  assert.deepEqual(providers.find(({ id }) => id === 'xai')?.signIn, ['oauth', 'api_key']);
  assert.equal(await core.dispatch('amx:quota:snapshot', []), null);
  await assert.rejects(core.dispatch('amx:accounts:rename', ['nobody', 'x']), /no longer registered/);
  await assert.rejects(
    core.dispatch('amx:models:slots:set', ['xai/grok-99', 'low', true]),
    /serves xai\/grok-99/,
  );
  // The function keeps the window's end and the added account local, and only the id goes on.
  const { id } = await (async () => {
    const { end } = windowOf(core, KEY);
    const added = await core.dispatch('amx:accounts:add', ['xai', 'api_key', { signInId: 'window-1' }]);
    end();
    return added;
  })();
  assert.equal((await core.dispatch('amx:accounts:rename', [id, 'Ship'])).label, 'Ship');
  assert.equal((await core.dispatch('amx:accounts:prefer', [id])).pinned, true);
  await assert.rejects(core.dispatch('amx:accounts:keep-going-on-credits', [id, true]), {
    message: 'This account cannot keep going on credits.',
  });
  // Switching on high adds to the slots: medium, which the model had from the start, stays.
  const { models } = await core.dispatch('amx:models:slots:set', ['xai/grok-4.7', 'high', true]);
  assert.deepEqual(models.find((model) => model.id === 'grok-4.7')?.slots, ['medium', 'high']);
  assert.equal((await core.dispatch('amx:accounts:enable', [id, false])).enabled, false);
});
