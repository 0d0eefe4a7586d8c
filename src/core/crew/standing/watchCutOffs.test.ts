/*
 * Drives CutOffWatch through one cut-off of an account, from its start to its end, with a real
 * inbox and decision store over a test database. The test switches what the account reports and
 * builds new watches to stand for restarts, then reads the steerwright's inbox.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import type { HeldCutOff } from '../../../shared/records/account.ts';
import { DecisionStore } from '../../storage/decisionStore.ts';
import { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import { CutOffWatch } from './watchCutOffs.ts';

test('a cut-off is told once it holds work, and its end together with who goes on', () => {
  const tasks = new TestTasks();
  const now = () => tasks.now;
  const inbox = new InboxStore(tasks.db, now);
  const decisions = new DecisionStore(tasks.db, now);
  let cutOff: HeldCutOff | undefined;
  let saved: HeldCutOff | undefined;
  // The constructor reads the saved cut-off, while each reconcile asks for the current one.
  const newWatch = () =>
    new CutOffWatch({
      ...{ now, inbox, decisions, tasks: tasks.service },
      accounts: { list: () => [{ id: 'claude-1', ...(saved && { cutOff: saved }) }] },
      isServedElsewhere: () => false,
      serveability: { cutOff: () => cutOff, providerName: () => 'Claude' },
    });
  const watch = newWatch();
  const heard = () => inbox.allFor('steerwright').map(renderWake);
  for (const id of ['idle', 'busy']) {
    tasks.file(id, { status: 'active' });
    tasks.service.turns.goOnWith(id, { model: 'anthropic/opus', accountId: 'claude-1' });
    tasks.service.turns.markIdle(id);
  }

  cutOff = { class: 'no_headroom', since: 1, resetsAt: Date.parse('2026-03-02T14:00:00Z') };
  watch.reconcileCutOffs();
  assert.deepEqual(heard(), []);
  inbox.enqueue('busy', 'And the tests.', 'busy');
  watch.reconcileCutOffs();
  // This watch starts with nothing saved, so only the wake already in the inbox keeps it from
  // telling again.
  newWatch().reconcileCutOffs();
  assert.deepEqual(heard(), [
    '[zw-op] Claude no longer serves account claude-1: its allowance is used up. It comes back at 2026-03-02T14:00:00.000Z. ' +
      'Paused until it serves again: task busy "Task busy". Their guidance is kept, and they go on by themselves.',
  ]);

  // It ends while the app is closed.
  saved = cutOff;
  tasks.now += 7_200_000;
  cutOff = undefined;
  // Both are built before either reconciles, so both take up the cut-off as told. The first tells
  // of its end, and the second finds that wake in the inbox.
  for (const run of [newWatch(), newWatch()]) run.reconcileCutOffs();
  assert.equal(
    heard()[1],
    '[zw-op] Claude serves account claude-1 again, so the crewmates paused on it go on: task busy "Task busy".',
  );
  assert.equal(tasks.task('idle').idleSince, tasks.now, 'what could not be served was not idle');
  // Newest first. Only busy had guidance waiting, so idle gets no row, though its idle time began
  // anew.
  assert.deepEqual(
    decisions.recentSupervision(9).map(({ rule, taskId }) => [rule, taskId]),
    [
      ['provider-back', 'busy'],
      ['provider-cut-off', 'busy'],
    ],
  );
});
