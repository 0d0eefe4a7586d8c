/*
 * Runs `waitForTurnEnd` against a test task service and a hand-driven set of busy conversations.
 * Three tasks each start waiting during a turn, and then one event decides the answer: the turn
 * ends, the merges go to the captain, or the task is closed. A fourth wait must stay open when the
 * app closes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import type { PendingSettle } from '../../../shared/records/task.ts';
import { Listeners } from '../../common/listeners.ts';
import { CrewTurnLease } from './turnLease.ts';

test("a settle waits for its crewmate's turn, and for nothing once it may not go on", async () => {
  const home = new TestTasks();
  const { service } = home;
  const busy = new Set<string>();
  const sessions = { conversationBusy: (id: string) => busy.has(id), isClosing: false };
  const turnEnds = new Listeners<[taskId: string]>();
  const lease = new CrewTurnLease({ tasks: service, sessions, begun: async () => {}, turnEnds });
  const pending: PendingSettle = { mode: 'land', actor: 'captain', requestedAt: 1 };
  // The conversation is freed before the listeners are told, so the woken lease finds it idle.
  const end = (id: string) => {
    busy.delete(id);
    turnEnds.tell(id);
  };
  const cases: readonly (readonly [id: string, happens: (id: string) => void, reason: string | undefined])[] =
    [
      ['ends', end, undefined],
      [
        'asks-first',
        (id) => void service.updateFields(id, { policies: { autonomy: false } }, 'steerwright'),
        'its merges were left to the captain to decide',
      ],
      [
        'closed',
        (id) => void service.close(id, { status: 'dropped', reason: 'cancelled', actor: 'captain' }),
        'it was closed',
      ],
    ];
  for (const [id, happens, reason] of cases) {
    home.file(id, { status: 'active' });
    busy.add(id);
    const wait = lease.waitForTurnEnd(id, pending);
    // Lets the lease get past `begun` and subscribe, so what follows reaches it as an event.
    await new Promise(setImmediate);
    assert.equal(home.task(id).pendingSettle?.mode, 'land');
    happens(id);
    // Both cancelled tasks are still busy here, so their waits end without the turn ending.
    assert.deepEqual(await wait, reason === undefined ? { ended: true } : { ended: false, reason });
  }

  home.file('quit', { status: 'active' });
  busy.add('quit');
  const cut = lease.waitForTurnEnd('quit', pending).then(() => 'settled');
  sessions.isClosing = true;
  end('quit');
  // The wait gets 20 ms to settle; `kept` wins only if it doesn't.
  assert.equal(await Promise.race([cut, new Promise((resolve) => setTimeout(resolve, 20, 'kept'))]), 'kept');
  assert.equal(home.task('quit').pendingSettle?.mode, 'land', 'the next start goes on with it');
});
