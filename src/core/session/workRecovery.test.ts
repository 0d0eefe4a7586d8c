/*
 * Checks that a channel without an entry gets the general advice, and that each entry in the table
 * says what to read first and forbids an automatic repeat.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHANGE_RECOVERY, changeRecoveryCheck, sameNames } from './workRecovery.ts';

test('a change without a kept answer names what to read, and is never repeated by itself', () => {
  const unnamed = 'Read your task with tasks before continuing. Do not repeat the change automatically.';
  assert.equal(changeRecoveryCheck('amx:work:tasks'), unnamed);
  assert.match(changeRecoveryCheck('amx:work:open-change'), /github_read/);
  for (const [channel, recovery] of Object.entries(CHANGE_RECOVERY)) {
    assert.match(recovery?.[2] ?? '', /before continuing\. Do not .* automatically/, channel);
  }
});

test('tool lists are the same in any order, and not with one name more', () => {
  assert(sameNames(['report', 'emit_card'], ['emit_card', 'report']));
  assert(!sameNames(['report'], ['report', 'emit_card']));
  // Both lists have two names, so only the look at each name can tell them apart.
  assert(!sameNames(['report', 'tasks'], ['report', 'emit_card']));
});
