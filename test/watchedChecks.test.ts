import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mergingHome } from './standins/mergingHome.ts';

test('a crewmate that left its checks running is woken once they have failed, and reads why', async (t) => {
  const world = await mergingHome(t);
  const { home, server, web, services } = world;
  const { tasks, ticker, supervisor } = services;
  const { head } = await world.delivers('t1', { 'lamp.txt': 'on' });
  web.check(head, { name: 'e2e' });
  // Two answers are used up in order, and only by requests that offer check_change; any other
  // request gets 'Aye.' and leaves them in place.
  const answers = [() => ({ calls: [{ name: 'check_change', args: {} }] }), () => 'I wait for my checks.'];
  server.otherwise = ({ tools }) => (tools.includes('check_change') && answers.shift()?.()) || 'Aye.';
  await supervisor.members.steer.steerCrewmate('t1', 'How do your checks stand?', 'steerwright');
  // Idle matters too: the failure has to wake the crewmate, not reach it within a running turn.
  await home.until(() => tasks.get('t1')?.delivery?.ciWatch !== undefined && home.activity('t1') === 'idle');
  assert.match(JSON.stringify(server.requests), /- e2e: in_progress/);

  web.check(head, { name: 'e2e', conclusion: 'failure' });
  const { ciWatch } = tasks.get('t1')?.delivery ?? {};
  assert(ciWatch);
  // A next time of 0 is long past, so the single tick below finds the watch due without waiting.
  tasks.delivery.recordCheckFacts('t1', { ciWatch: { ...ciWatch, nextAt: 0 } });
  ticker.tick();
  await home.until(() => JSON.stringify(server.requests).includes('e2e (failure)'));
  const { delivery } = tasks.get('t1') ?? {};
  // The result is recorded and the watch is gone.
  assert.deepEqual([delivery?.ci, delivery?.ciWatch], ['red', undefined]);
  await home.until(() => home.activity('t1') === 'idle');
});
