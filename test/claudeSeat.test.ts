import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { hasActiveSession } from '../src/core/claude/storeLease.ts';
import { QuestionTurns } from '../src/core/session/questionTurns.ts';
import { CLAUDE_PROVIDER_ID } from '../src/shared/providers.ts';
import { STEERWRIGHT_OWNER } from '../src/shared/records/event.ts';
import { StandInClaude } from './standins/claude/standIn.ts';
import { ModelServer } from './standins/modelServer.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

/**
 * The cleanup disposes the home even where the test has done so itself, so dispose has to bear a
 * second call.
 */
async function startHome(t: TestContext, folder: string): Promise<TalkingHome> {
  const home = await TalkingHome.start(folder);
  t.after(() => home.core.dispose());
  return home;
}

test('a steerwright on a Claude account is served beside its crew, and goes on after a restart', async (t) => {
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
  // The first turn has ended, yet the session counts as active. What follows relies on that: the
  // seat stays taken between turns.
  assert.equal(hasActiveSession(client.configDir), true);
  await serveBesideTheSeat(home, server, folder);
  await home.core.dispose();
  assert.equal(hasActiveSession(client.configDir), false, 'no client outlives the app');

  const later = await startHome(t, folder);
  server.answer({ calls: [{ name: 'mcp__ambrovex__tasks', args: { text: 'HERON' } }] });
  await later.say('which word?');
  await later.turnsEnded(1);
  const said =
    server.requests
      .at(-1)
      ?.turns.map(({ text }) => text)
      .join('\n') ?? '';
  // The last request follows the tool call, so it must hold four pieces in order: the old message,
  // its answer, the new question and the tool's result. Without the s flag a dot stops at a line's
  // end, hence (.|\n).
  assert.match(said, /the word is heron(.|\n)*Aye\.(.|\n)*which word\?(.|\n)*1 of 1 matching task:/);
});

/** While the steerwright's session is open: a crewmate with time limits, a question, and a long command of its own. */
async function serveBesideTheSeat(home: TalkingHome, server: ModelServer, folder: string): Promise<void> {
  const { accounts, sessions, claudeRateLimits, jobs } = home.core.services;
  const [account] = accounts.list(CLAUDE_PROVIDER_ID);
  assert(account !== undefined);
  const readings: unknown[] = [];
  // Subscribed before the prompt, so the one reading that the crewmate's turn causes is caught.
  claudeRateLimits.subscribe((...reading) => readings.push(reading));
  const model = { provider: CLAUDE_PROVIDER_ID, id: 'claude-sonnet-5-5' };
  const binding = { backend: 'claude', accountId: account.id } as const;
  const crewmate = await sessions.claude.open({
    role: 'crewmate',
    owner: 'task-1',
    binding,
    model,
    instructions: { base: 'You are crew.' },
    cwd: folder,
    sessionsDir: join(folder, 'crewmates'),
    tools: [],
    commands: jobs,
    bounds: { watched: { turnTimeoutMs: 60_000 } },
  });
  const rate_limit_info = { status: 'allowed_warning', utilization: 0.9, rateLimitType: 'five_hour' };
  const messages = [{ type: 'rate_limit_event', rate_limit_info }];
  // The event travels as the arguments of a tool call. It comes out as a reading in which
  // rateLimitType has become windowId, with the account's id in front.
  server.answer({ calls: [{ name: 'Say', args: { messages } }] });
  await crewmate.prompt('work');
  assert.deepEqual(readings, [
    [account.id, { status: 'allowed_warning', utilization: 0.9, windowId: 'five_hour' }],
  ]);
  const questions = new QuestionTurns({ factories: sessions, cwd: folder });
  const asked = { owner: 'classifier', binding, model, instruction: 'Answer.', words: 'Well?' };
  // No answer is queued for this question, so the server gives its usual one.
  assert.equal((await questions.ask(asked)).answer, 'Aye.');
  crewmate.dispose();
  await crewmate.closed();

  await jobs.run({ ownerId: STEERWRIGHT_OWNER, command: 'echo tide is in', cwd: folder, background: true });
  // Nobody speaks to the steerwright here: its second turn comes from the end of the background
  // command.
  await home.turnsEnded(2);
  assert.match(server.requests.at(-1)?.turns.at(-1)?.text ?? '', /background job .* exited 0.*\ntide is in/s);
}
