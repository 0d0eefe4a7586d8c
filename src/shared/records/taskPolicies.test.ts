/*
 * Pins how a task's ask, its project's policy and the built-in default rank, and what a policy
 * change may hold and announce.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { repoPolicyOutcome } from '../words/repoPolicyOutcome.ts';
import {
  autonomyForRecord,
  deliveryForRecord,
  opensPullRequest,
  repoConfiguredEvent,
  repoPolicyPatchSchema,
} from './taskPolicies.ts';
import { DELIVERIES } from './workShape.ts';

test("a task's own ask stands ahead of its project's policy, also when it is no", () => {
  // Each row gives the task's shape, the project's delivery and autonomy, then the two expected
  // results. In the second, an ask of false beats the project's true, because `??` passes over
  // only null and undefined.
  const cases = [
    [{ delivery_ask: 'local-only', autonomy_ask: true }, 'direct-pr', false, 'local-only', true],
    [{ delivery_ask: 'direct-pr', autonomy_ask: false }, 'local-only', true, 'direct-pr', false],
    [{}, 'queue-pr', false, 'queue-pr', false],
    [null, undefined, undefined, 'local-only', true],
  ] as const;
  for (const [shape, delivery, autonomy, ships, mayMerge] of cases) {
    assert.equal(deliveryForRecord({ shape }, delivery), ships);
    assert.equal(autonomyForRecord({ shape }, autonomy), mayMerge);
  }
  // Depends on the order of DELIVERIES: 'local-only' has to stay last of three.
  assert.deepEqual(DELIVERIES.map(opensPullRequest), [true, true, false]);
});

test("a project's policies change only to what they can be", () => {
  assert.ok(repoPolicyPatchSchema.safeParse({ delivery: 'local-only' }).success);
  // One bad value refuses the whole patch, though its autonomy is valid.
  assert.ok(!repoPolicyPatchSchema.safeParse({ delivery: 'live', autonomy: true }).success);
  assert.equal(
    repoPolicyOutcome({ delivery: 'queue-pr', autonomy: false }),
    'batched pull requests and asks first',
  );
  const repo = {
    id: 'r',
    name: 'Site',
    delivery: 'direct-pr',
    autonomy: true,
    rigor: 'quick',
    path: '/secret',
  } as const;
  // The strict comparison proves that `path` stays out of the event.
  assert.deepEqual(repoConfiguredEvent(repo), {
    type: 'repo_configured',
    repoId: 'r',
    name: 'Site',
    delivery: 'direct-pr',
    autonomy: true,
    rigor: 'quick',
  });
});
