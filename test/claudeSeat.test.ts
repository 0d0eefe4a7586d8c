import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { hasActiveSession } from '../src/core/claude/storeLease.ts';
import { CLAUDE_PROVIDER_ID } from '../src/shared/providers.ts';
import { StandInClaude } from './standins/claude/standIn.ts';
import { ModelServer } from './standins/modelServer.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

const SIGN_IN = { signInId: 'window-1' };

/** A computer with a Claude client of its own, which nobody has signed in yet. */
async function computerWithClaude(t: TestContext) {
  const server = await ModelServer.start();
  const client = new StandInClaude(server.url, {
    models: [{ value: 'claude-opus-5-5', displayName: 'Opus 5.5' }],
  });
  Object.assign(process.env, client.env);
  t.after(async () => {
    await server.close();
    client.remove();
  });
  return { server, client };
}

test('a connected Claude account seats the steerwright, through a new sign-in and a restart', async (t) => {
  const folder = testFolder(t);
  const { server, client } = await computerWithClaude(t);
  const home = await TalkingHome.start(folder);
  t.after(() => home.core.dispose());
  const { id, connected } = await home.core.dispatch('amx:accounts:add', [
    CLAUDE_PROVIDER_ID,
    'oauth',
    SIGN_IN,
  ]);
  assert.equal(connected, true);
  server.answer('Noted.');
  await home.say('the word is heron');
  await home.turnsEnded(1);

  server.answer({ status: 401, body: 'expired' }, 'It is heron.');
  await home.say('which word?');
  await home.turnsEnded(2);
  const replies = async (from: TalkingHome) =>
    (await from.rounds()).flatMap((round) =>
      'reply' in round && round.reply && 'text' in round.reply ? [round.reply.text] : [],
    );
  assert.deepEqual((await replies(home)).slice(0, 1), ['Noted.']);
  await home.core.dispatch('amx:accounts:sign-in', [id, SIGN_IN]);
  await home.turnsEnded(3);
  assert.deepEqual(await replies(home), ['Noted.', 'It is heron.']);
  await home.core.dispose();
  assert.equal(hasActiveSession(client.configDir), false);

  const later = await TalkingHome.start(folder);
  t.after(() => later.core.dispose());
  server.answer('Still heron.');
  await later.say('and now?');
  await later.turnsEnded(1);
  assert.deepEqual(await replies(later), ['Noted.', 'It is heron.', 'Still heron.']);
  assert(server.requests.at(-1)?.turns.some(({ text }) => text.includes('the word is heron')));
});
