/*
 * Checks the next planned moment of a schedule and the count of missed ones, with most cases in a
 * zone that changes its clocks. Moments are written in UTC, so the shift between winter and summer
 * shows in the expected values.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AutomationSpec } from '../../shared/records/automation.ts';
import { computeNextFire, missedSince } from './nextFire.ts';

/**
 * One hour ahead of UTC in winter and two in summer: 09:30 there is 08:30Z in January, and noon on
 * 31 March is 10:00Z.
 */
const BERLIN = { timeZone: 'Europe/Berlin' };
/**
 * Weekdays count from Sunday as 0, so days 0 and 3 are Sunday and Wednesday. Five past midnight on
 * Wednesday 9 January in Berlin is still 23:05Z on the 8th.
 */
const CASES: readonly (readonly [name: string, spec: AutomationSpec, after: string, next: string])[] = [
  ['an interval', { kind: 'every', minutes: 90 }, '2030-01-07T09:00Z', '2030-01-07T10:30Z'],
  [
    'later today',
    { kind: 'daily', hour: 9, minute: 30, ...BERLIN },
    '2030-01-07T08:00Z',
    '2030-01-07T08:30Z',
  ],
  [
    'not again today',
    { kind: 'daily', hour: 9, minute: 30, ...BERLIN },
    '2030-01-07T08:30Z',
    '2030-01-08T08:30Z',
  ],
  [
    'the next chosen day',
    { kind: 'weekly', days: [0, 3], hour: 0, minute: 5, ...BERLIN },
    '2030-01-07T09:00Z',
    '2030-01-08T23:05Z',
  ],
  [
    'the only day, a week on',
    { kind: 'weekly', days: [1], hour: 9, minute: 0, ...BERLIN },
    '2030-01-07T08:00Z',
    '2030-01-14T08:00Z',
  ],
  // On 31 March the clock goes from 2 to 3, on 27 October from 3 back to 2.
  [
    'a time that is left out',
    { kind: 'daily', hour: 2, minute: 30, ...BERLIN },
    '2030-03-30T23:00Z',
    '2030-03-31T01:30Z',
  ],
  [
    'the day after it',
    { kind: 'daily', hour: 2, minute: 30, ...BERLIN },
    '2030-03-31T01:30Z',
    '2030-04-01T00:30Z',
  ],
  [
    'a time that comes twice',
    { kind: 'daily', hour: 2, minute: 30, ...BERLIN },
    '2030-10-26T23:00Z',
    '2030-10-27T00:30Z',
  ],
  [
    'not its second time',
    { kind: 'daily', hour: 2, minute: 30, ...BERLIN },
    '2030-10-27T00:30Z',
    '2030-10-28T01:30Z',
  ],
  [
    'noon over a clock change',
    { kind: 'daily', hour: 12, minute: 0, ...BERLIN },
    '2030-03-30T11:00Z',
    '2030-03-31T10:00Z',
  ],
];

for (const [name, spec, after, next] of CASES) {
  test(`the next fire: ${name}`, () => {
    assert.equal(computeNextFire(spec, Date.parse(after)), Date.parse(next));
  });
}

test('what was missed is counted by the schedule, over a clock change too', () => {
  const day = { kind: 'daily', hour: 2, minute: 30, ...BERLIN } as const;
  // After the missed moment come 31 March 01:30Z, 1 April 00:30Z and 2 April 00:30Z, all before
  // now, which makes three.
  const [planned, now] = [Date.parse('2030-03-30T01:30Z'), Date.parse('2030-04-02T08:00Z')];
  assert.equal(missedSince(day, planned, now), 3);
  // Ninety minutes hold three intervals of thirty; the one that falls exactly on now counts.
  assert.equal(missedSince({ kind: 'every', minutes: 30 }, planned, planned + 90 * 60_000), 3);
  assert.equal(missedSince({ kind: 'once', at: planned }, planned, now), 0);
});
