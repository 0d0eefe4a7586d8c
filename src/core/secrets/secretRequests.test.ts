/*
 * Drives SecretRequests against an in-memory backend and a clock that moves only when a test moves
 * it. Each world records the backend's steps in "log" and the receipts given to "changed" in
 * "told". A test replaces single members of the prepared use to force one outcome, then compares
 * the answered state with those records.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { UseReceipt } from '../../shared/records/secretUse.ts';
import { type PreparedUse, SecretRequests, USE_WAITS_MS } from './secretRequests.ts';

/**
 * Matched by identity in "authenticate", so another object with the same method fails.
 */
const PROOF = { method: 'local' } as const;

function world(prepared: Partial<PreparedUse> = {}) {
  const log: string[] = [];
  const told: UseReceipt[] = [];
  const clock = { now: 1000 };
  const requests = new SecretRequests<string>({
    now: () => clock.now,
    changed: (receipt) => told.push(receipt),
    backend: {
      restored: [],
      record: () => {},
      authenticate: async (_request, digest, _expires, proof) => digest === 'digest' && proof === PROOF,
      prepare: async () => {
        log.push('prepare');
        return {
          ...{ digest: 'digest', rule: 'ask' as const },
          current: async () => true,
          // push answers the new length, which is above 0, so this logs the run and ends with 3.
          execute: async () => (log.push('run') > 0 ? 3 : 0),
          dispose: async () => void log.push('dispose'),
          ...prepared,
        };
      },
    },
  });
  return { requests, log, told, clock };
}

test('two approvals run a use once, and asking again answers its end', async () => {
  const { requests, log } = world();
  const [one, other] = await Promise.all([
    requests.ask({ task: 'T1', id: 'deploy' }, 'npm'),
    requests.ask({ task: 'T1', id: 'deploy' }, 'npm'),
  ]);
  assert.deepEqual(one, other);
  const { request } = one;
  // Words that a crewmate wrote prove nothing.
  assert.equal((await requests.approve(request, { method: 'local' }))?.state, 'waiting');
  // Both pass the checks while the use waits. The first to reach the run marks it executing in the
  // same turn, and the other then finds it no longer waiting.
  await Promise.all([requests.approve(request, PROOF), requests.approve(request, PROOF)]);
  assert.deepEqual(await requests.ask({ task: 'T1', id: 'deploy' }, 'npm'), {
    ...{ request, state: 'completed', exitCode: 3 },
  });
  assert.deepEqual(log, ['prepare', 'run', 'dispose']);
  await assert.rejects(requests.ask({ task: 'T1', id: 'deploy' }, 'rm'), /different operation/);
  // Another task's use of that name is another one.
  assert.equal((await requests.ask({ task: 'T2', id: 'deploy' }, 'rm')).state, 'waiting');
});

test('a use runs only while what was approved still holds, and a failure tells nothing', async (t) => {
  const never = world({ rule: 'never' });
  assert.equal((await never.requests.ask({ id: 'a' }, 'x')).state, 'denied');
  assert.deepEqual(never.log, ['prepare', 'dispose']);

  await t.test('late', async () => {
    const { requests, clock, log } = world({
      current: async () => {
        // Asked at 1000, the use expires at 301000. The look itself moves the clock to exactly
        // that, which already counts as late.
        clock.now += USE_WAITS_MS;
        return true;
      },
    });
    const { request } = await requests.ask({ id: 'a' }, 'x');
    assert.equal((await requests.approve(request, PROOF))?.state, 'invalidated');
    assert.ok(!log.includes('run'));
  });

  await t.test('an hour later it is checked again and gets its time anew', async () => {
    const { requests, clock } = world();
    const { request } = await requests.ask({ id: 'a' }, 'x');
    // The clock is now 3601000, far past 301000; renewing moves the expiry to 3901000, which the
    // approval then reads.
    clock.now += 3_600_000;
    assert.equal((await requests.renew(request))?.expires, clock.now + USE_WAITS_MS);
    assert.equal((await requests.approve(request, PROOF))?.state, 'completed');
  });

  await t.test('a failure', async () => {
    const { requests, told } = world({ execute: () => Promise.reject(new Error('key sk-123')) });
    const { request } = await requests.ask({ id: 'a' }, 'x');
    // The program may have had its effect before it failed, so the end is unknown, and asking
    // again answers that end without a second run.
    assert.equal((await requests.approve(request, PROOF))?.state, 'unknown');
    assert.ok(!JSON.stringify(told).includes('sk-123'));
    assert.equal((await requests.ask({ id: 'a' }, 'x')).state, 'unknown');
  });
});

test('a recovery waits for an approval that is being checked, and that use never runs', async () => {
  const check = Promise.withResolvers<boolean>();
  const { requests, log } = world({ current: () => check.promise });
  const { request } = await requests.ask({ id: 'a' }, 'x');
  const approving = requests.approve(request, PROOF);
  // The pause takes hold before the check answers, so even a true answer can't start the run.
  const pausing = requests.pauseForRecovery();
  check.resolve(true);
  await pausing;
  assert.equal((await approving)?.state, 'invalidated');
  assert.ok(!log.includes('run'));
});

test('whoever waits for a use hears its end when the key is lost', async () => {
  const { requests, told, log } = world();
  const { request } = await requests.ask({ task: 'T1', id: 'a' }, 'x');
  // Without "told", the waiter would still be released, but the last receipt heard would stay
  // "waiting".
  requests.close({ told: true });
  // Closing doesn't wait for the disposal; this does, so the log is complete below.
  assert.equal((await requests.whenSettled(request)).state, 'invalidated');
  assert.deepEqual([told.at(-1)?.state, log], ['invalidated', ['prepare', 'dispose']]);
});
