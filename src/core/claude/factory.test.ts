import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startClaudeWorld } from '../../../test/standins/claude/claudeWorld.ts';
import { NO_SHELL } from '../../../test/standins/noShell.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { createClaudeSessionFactory } from './factory.ts';
import { hasActiveSession } from './storeLease.ts';

test('what cannot be served is refused with a sentence, and holds nothing', async (t) => {
  const { crewmate, question, client } = await startClaudeWorld(t);
  await assert.rejects(crewmate({ machine: 'another-computer' }), {
    message: 'A Claude session cannot run on machine another-computer.',
  });
  const { session } = await question();
  session.dispose();
  const clockless = createClaudeSessionFactory({
    configDir: client.configDir,
    checkClient: async () => ({ state: 'ready', executable: client.executable }),
  });
  const spec = {
    role: 'crewmate',
    owner: 'task-1',
    binding: { backend: 'claude', accountId: 'claude-1' },
    instructions: { base: '' },
    cwd: client.folder,
    sessionsDir: client.folder,
    tools: [],
    commands: NO_SHELL,
  } as const;
  await assert.rejects(clockless.open(spec), { message: "A rolling Claude session needs the host's clock." });
  assert.equal(hasActiveSession(client.configDir), false);
});

test('one pass on the clock serves every open session, and none when the last has closed', async (t) => {
  const passes: string[] = [];
  const clock: SessionClock = {
    now: () => 0,
    register: (name) => {
      passes.push(name);
      return () => passes.splice(passes.indexOf(name), 1);
    },
  };
  const { crewmate, seat } = await startClaudeWorld(t, {}, { clock });
  const sessions = [await crewmate(), await seat()];
  assert.deepEqual(passes, ['claude-sessions']);
  for (const { session } of sessions) {
    assert.equal(passes.length, 1);
    session.dispose();
    await session.closed();
  }
  assert.deepEqual(passes, []);
});
