/*
 * Runs both fan-outs with plain recording functions as their services and compares the whole log,
 * so a changed order, a dropped call or an extra one fails.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { quotaRefreshed, routeJobExit } from './fanOuts.ts';

test('a fan-out reaches its services in order', () => {
  const log: string[] = [];
  const note =
    (name: string) =>
    (...args: readonly unknown[]) =>
      void log.push([name, ...args].join(' '));
  const followers = {
    syncNeedsReauthCards: note('sign-in cards'),
    readCreditCards: note('credit cards'),
    readSavedResets: note('saved resets'),
    onQuotaRefreshed: note('steerwright'),
    sweepGates: note('gates'),
  };
  quotaRefreshed('80%', 5, followers);
  // Without a snapshot the three card readers are passed over, while the steerwright and the gates
  // are still told.
  quotaRefreshed(undefined, 6, followers);
  assert.deepEqual(log, [
    'sign-in cards 80%',
    'credit cards 80%',
    'saved resets 80%',
    'steerwright',
    'gates 5',
    'steerwright',
    'gates 6',
  ]);
});

test("a job's end goes to whoever started it", () => {
  const told: unknown[] = [];
  const exit = { jobId: 'j', command: 'make', exitCode: 0, durationMs: 1, tail: '' };
  for (const ownerId of ['steerwright', 'task-1']) {
    routeJobExit(
      { ...exit, ownerId },
      {
        jobExitWake: (_, reader) => `for the ${reader}`,
        // Both owners push their arguments as they came, so the 'agent' origin or the task id
        // shows which way the exit went.
        notifyOp: (...wake) => told.push(wake),
        deliverJobResult: (...result) => told.push(result),
      },
    );
  }
  assert.deepEqual(told, [
    ['for the steerwright', 'agent'],
    ['task-1', 'for the crewmate'],
  ]);
});
