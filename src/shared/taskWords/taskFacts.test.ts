/*
 * Checks the words and dots that taskFactsOf gives for a delivery's checks, review and change, and
 * for the newest line of Activity. Cases run through one helper that lays a delivery over a bare
 * active task, so each names just the fields it is about. The spans and read times are tested
 * directly on their own functions, with a fixed now.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ForgeCheckState } from '../forge/forgeKinds.ts';
import type { TaskDelivery } from '../records/taskDelivery.ts';
import { checksRestWords, checksSpanWords } from './checksSpan.ts';
import { type TaskWithFacts, taskFactsOf } from './taskFacts.ts';

const MINUTE_MS = 60_000;
const open: TaskWithFacts = { status: 'active', model: null, delivery: null };
const names = {
  modelName: (model: string) => model,
  keyOf: (id: string) => (id === 't2' ? 'WEB-2' : undefined),
};
/**
 * The later spread wins, so a case can close the task or add a log without losing the delivery.
 */
const facts = (delivery: TaskDelivery, more: Partial<TaskWithFacts> = {}) =>
  taskFactsOf({ ...open, delivery, ...more }, names);
/**
 * The list is read for version 'new', the same that the cases below put on offer unless they
 * override it.
 */
const list = (...states: readonly ForgeCheckState[]) => ({
  headSha: 'new',
  items: states.map((state) => ({ name: 'test', state })),
});

test('checks are told of the version on offer alone, and never as better than they are', () => {
  const cases: readonly (readonly [TaskDelivery, string, string])[] = [
    [{ ci: 'red', checks: list('failure', 'pending') }, 'failed', '1 failed · 1 running'],
    [{ ci: 'green', checks: { ...list('success'), headSha: 'old' } }, 'idle', 'not read for this version'],
    [
      { ci: 'green', checks: { ...list('success'), complete: false, problem: 'Not accessible' } },
      'warn',
      'cannot read all checks: Not accessible',
    ],
    [{ ci: 'red' }, 'failed', 'failed'],
    [{ ci: 'pending', checks: list('success', 'pending') }, 'running', 'running'],
    [{ ci: 'green', checks: list('success') }, 'ok', 'passed'],
    [{ ci: 'green', checks: list() }, 'idle', 'none'],
  ];
  for (const [delivery, dot, words] of cases) {
    // With headSha 'new' as the default, a case whose list says 'old' falls into the branch for
    // another version.
    const { checks } = facts({ headSha: 'new', ...delivery });
    assert.deepEqual([checks?.dot, checks?.words], [dot, words]);
  }
  // Though both times are there, a list of another version must give no span: 14 minutes would
  // describe the wrong run.
  const started = { headSha: 'new', ci: 'green', ciStartedAt: 0, ciFinishedAt: 14 * MINUTE_MS } as const;
  const { checks } = facts({ ...started, checks: { ...list('success'), headSha: 'old' } });
  assert.deepEqual([checks?.span, checks?.state], [undefined, 'not read for this version']);
});

test('checks say how long they run or took, and when they were last read', () => {
  const now = 60 * MINUTE_MS;
  assert.equal(checksSpanWords('running', { start: 45 * MINUTE_MS }, now), 'running for 15m');
  assert.equal(checksSpanWords('passed', { start: 0, end: 14 * MINUTE_MS }, now), 'passed in 14m');
  // 3,000 minutes are 50 hours, which read as 2d: the remainder is dropped.
  const read = (minutes: number) => checksRestWords(undefined, now - minutes * MINUTE_MS, now);
  assert.deepEqual([0, 5, 60, 3_000].map(read), [
    'read just before',
    'read 5m before',
    'read 1h before',
    'read 2d before',
  ]);
  assert.equal(checksRestWords(undefined, undefined, now), undefined);
});

test('a review counts for the version that it read', () => {
  // The sha has eleven characters, and the words below carry its first seven.
  const pass = { reviewVerdict: 'pass', reviewRisk: 'low', reviewSha: '4f1c2b9aaaa' };
  const cases: readonly (readonly [TaskDelivery, string, string])[] = [
    [{ reviewVerdict: 'findings', reviewRisk: 'high' }, 'warn', 'findings · risk high'],
    [{ ...pass, reviewCovers: true }, 'ok', 'passed 4f1c2b9 · risk low'],
    [{ ...pass, reviewCovers: false }, 'warn', 'an earlier version passed 4f1c2b9 · risk low'],
    [{ ...pass, reviewFrom: 't2' }, 'ok', 'passed in WEB-2 4f1c2b9 · risk low'],
  ];
  for (const [delivery, dot, words] of cases) assert.deepEqual(facts(delivery).review, { dot, words });

  const red = { prNumber: 84, ci: 'red', reviewVerdict: 'findings' } as const;
  assert.deepEqual(facts(red).change, { noun: 'Pull request', label: '#84' });
  // Closing the same task drops its change and its checks, while the review stays.
  assert.deepEqual(Object.keys(facts(red, { status: 'done' })), ['review']);
});

test("what happens now is the newest line of the task's own", () => {
  const row = (text: string, at: number) => ({ kind: 'note', text, at, folded: [] });
  // This line is the latest, at 3, but it comes from another task, so the one at 2 must win.
  const waiter = { ...row('waits for SCR-1', 3), from: { id: 't2', key: 'SCR-2' } };
  const activityLog = [row('begun', 1), waiter, row('half done', 2)];
  assert.deepEqual(facts({}, { activityLog }).now, { text: 'half done', at: 2 });
});
