import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { hasActiveSession } from '../src/core/claude/storeLease.ts';
import { CLAUDE_PROVIDER_ID } from '../src/shared/providers.ts';
import { StandInClaude } from './standins/claude/standIn.ts';
import { ModelServer } from './standins/modelServer.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

async function startHome(t: TestContext, folder: string): Promise<TalkingHome> {
  const home = await TalkingHome.start(folder);
  t.after(() => home.core.dispose());
  return home;
}

test("the steerwright's conversation on a Claude account goes on after a restart", async (t) => {
  const folder = testFolder(t);
  const server = await ModelServer.start();
  const client = new StandInClaude(server.url);
  Object.assign(process.env, client.env);
  t.after(async () => {
    await server.close();
    client.remove();
  });
  const home = await startHome(t, folder);
  await home.core.dispatch('amx:accounts:add', [CLAUDE_PROVIDER_ID, 'oauth', { signInId: 'window-1' }]);
  await home.say('the word is heron');
  await home.turnsEnded(1);
  assert.equal(hasActiveSession(client.configDir), true);
  await home.core.dispose();
  assert.equal(hasActiveSession(client.configDir), false, 'no client outlives the app');

  const later = await startHome(t, folder);
  await later.say('which word?');
  await later.turnsEnded(1);
  const said =
    server.requests
      .at(-1)
      ?.turns.map(({ text }) => text)
      .join('\n') ?? '';
  assert.match(said, /the word is heron(.|\n)*Aye\.(.|\n)*which word\?/);
});
