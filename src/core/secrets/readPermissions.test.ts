/*
 * Moves a hand-set clock, so that use count, ending and expiry are checked without waiting.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ReadPermissions, SHORT_READ_SECONDS, SHORT_READ_USES } from './readPermissions.ts';

test('one confirmation lets a counted number of reads through, and none once access has ended', () => {
  const clock = { now: 0 };
  const read = { operation: 'today', label: 'Read', destination: 'calendar.example', secrets: [] };
  const opened = () => {
    const reads = new ReadPermissions(() => clock.now);
    reads.open(read);
    return reads;
  };
  const reads = opened();
  assert.equal(reads.take('tomorrow'), undefined);
  // 12 tries against 9 places: the confirmed read was the first of 10, so three come back
  // undefined.
  const taken = Array.from({ length: SHORT_READ_USES + 2 }, () => reads.take('today')).filter(Boolean);
  assert.equal(taken.length, SHORT_READ_USES - 1);
  assert.ok(taken.every((one) => one?.isStanding()));
  // Even the read that took the last place is still opening its value.
  reads.end();
  // The ninth take removed the permission from the list, so only the count raised by an end
  // without an id reaches these reads.
  assert.ok(taken.every((one) => !one?.isStanding()));

  const other = opened();
  const one = other.take('today');
  // Exactly at expiry counts as over.
  clock.now += SHORT_READ_SECONDS * 1000;
  assert.deepEqual([one?.isStanding(), other.take('today')], [false, undefined]);
});
