/*
 * Pins the order in which the routing rules are tried and the level that each case gets, then the
 * limits on going up a level after a failure. Each row holds a shape with its expected rule and
 * bucket, so reordered checks in tierFor show as another rule name even where the level stays the
 * same.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WorkShape } from '../../shared/records/workShape.ts';
import { CLASSIFIABLE_KINDS, escalationFloor, tierFor } from './tierTable.ts';

test('the first rule that applies gives the level', () => {
  const escalation = { from: 'SCR-1', attempt: 1, floor: 'high' } as const;
  // A premium wish of the script itself is passed over by tierFor, and as no kind is given, the
  // default answers with R8 and high.
  const part = (intelligence?: 'low' | 'premium') => ({
    program_part: { call: 1, hash: 'h', ...(intelligence && { intelligence }) },
  });
  const retrieval = { kind: 'retrieval', premium_ask: true, escalation } as const;
  // The first three rows take one field at a time off the same shape, so each shows which rule
  // wins once the stronger one is gone.
  const cases: readonly (readonly [shape: WorkShape, rule: string, bucket: string | undefined])[] = [
    [{ ...retrieval, override_model_id: 'chosen' }, 'R0', undefined],
    [retrieval, 'R1a', 'premium'],
    [{ kind: 'retrieval', escalation }, 'R1b', 'high'],
    [part('low'), 'R11', 'low'],
    [part('premium'), 'R8', 'high'],
    [{ ...part('premium'), premium_ask: true }, 'R1a', 'premium'],
    [part(), 'R8', 'high'],
    [{ deliverable: 'operation', kind: 'research' }, 'R12', 'medium'],
    [{ deliverable: 'operation', ...part('low') }, 'R11', 'low'],
    [{ kind: 'research' }, 'R2', 'high'],
    [{ kind: 'implement', basis: 'SCR-1' }, 'R3', 'high'],
    [{ kind: 'implement', basis: 'SCR-1', basis_verified: true }, 'R4', 'medium'],
    [{ kind: 'fix', basis: 'SCR-1', basis_verified: true }, 'R6', 'medium'],
    [{ kind: 'retrieval', basis: 'SCR-1', basis_verified: true }, 'R10', 'low'],
    [{ kind: 'reproduce', basis: 'SCR-1', basis_verified: true }, 'R5', 'high'],
    [{ kind: 'a word of another build' }, 'R8', 'high'],
    [{}, 'R8', 'high'],
  ];
  for (const [shape, rule, bucket] of cases) {
    const tier = tierFor(shape);
    assert.deepEqual([tier.rule, tier.bucket], [rule, bucket], JSON.stringify(shape));
  }
  assert.equal(tierFor({ override_model_id: 'chosen' }).pin, 'chosen');
  // These two are added by hand, since the classifiable list holds neither.
  for (const kind of [...CLASSIFIABLE_KINDS, 'review', 'unclear']) {
    assert.notEqual(tierFor({ kind }).bucket, 'premium');
  }
});

test('a retry goes up one level, twice at most', () => {
  assert.deepEqual(escalationFloor('low', 1), { floor: 'medium', attempt: 1 });
  assert.deepEqual(escalationFloor('high', 2), { floor: 'premium', attempt: 2 });
  assert.deepEqual(escalationFloor('medium', 3), { refused: 'this lineage already used its 2 escalations' });
  assert.deepEqual(escalationFloor('premium', 1), { refused: 'nothing routes above premium' });
});
