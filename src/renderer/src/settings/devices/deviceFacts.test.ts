/*
 * Pins down the words for devices, viewing windows and links by calling the functions with fixed
 * times in place of the clock. Where a phrase ends in a formatted time or date, the checks match
 * its beginning or a pattern, since the exact form is left to the formatter. Fixed phrases are
 * compared whole.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deviceIdentity, deviceStatus, joinedWhen, linkTimeLeft, viewParts } from './deviceFacts.ts';

/**
 * Month 4 is May, as months count from 0. The moment is in local time, five minutes past the hour.
 */
const at = (day: number, hour = 9) => new Date(2026, 4, day, hour, 5).getTime();

test('a device says what it is, when it joined and whether it answers', () => {
  const now = at(12, 20);
  const cases = [
    [{ system: 'macos', chip: 'arm64' }, 'a computer · Apple silicon · joined today'],
    [{ system: 'macos' }, 'a computer · joined today'],
    [{ system: 'linux', chip: 'x64' }, 'a computer · Intel or AMD · joined today'],
    [{ system: 'linux', chip: 'arm64' }, 'a computer · joined today'],
    [{}, 'a computer · joined today'],
    [{ system: 'ios', chip: 'arm64' }, 'a phone · joined today'],
  ] as const;
  for (const [device, words] of cases) {
    const line = deviceIdentity({ ...device, pairedAt: at(12) }, now).join(' · ');
    assert.ok(line.startsWith(words), line);
  }
  // 23:05 and 00:05 lie one hour apart, yet this is yesterday: calendar days count, not spans of
  // 24 hours.
  assert.match(joinedWhen(at(11, 23), at(12, 0)), /^yesterday /);
  assert.doesNotMatch(joinedWhen(at(10), now), /today|yesterday/);
  assert.deepEqual(deviceStatus({ inReach: true }, now), { text: 'seen just now', tone: 'ok' });
  assert.deepEqual(deviceStatus({}, now), { text: 'out of reach', tone: 'warn' });
  assert.match(deviceStatus({ seenAt: at(12) }, now).text, /^out of reach since /);
});

test('a window says what it does on the computer that it shows', () => {
  // Taken from the function's own parameter, because the type behind it isn't exported.
  type View = Parameters<typeof viewParts>[0];
  const view: View = {
    ...{ role: 'view', name: 'Studio', address: '', joinedAt: 0, contact: 'in-reach' },
    ...{ readOnly: null, heardAt: at(12), caughtUp: 2 },
  };
  // With readThrough at 2, equal to caughtUp, nothing is missing; passing 1 leaves 2 > 1, which is
  // behind.
  const said = (change: Partial<View>, readThrough = 2) =>
    viewParts({ ...view, ...change }, readThrough, at(12, 20)).join(' · ');
  const controlling = 'Controlling your steerwright on Studio';
  assert.equal(said({}), `${controlling} · live`);
  assert.equal(said({}, 1), `${controlling} · catching up on what was missed`);
  assert.equal(said({ replaying: true }), `${controlling} · catching up on what was missed`);
  assert.equal(said({ readOnly: 'older-there' }), `${controlling} · read only`);
  assert.match(said({ contact: 'closed' }), /^Studio is out of reach · since /);
  assert.equal(said({ contact: 'reaching', heardAt: null }), 'Studio is out of reach');
});

test('a link counts down to nothing, and never below', () => {
  // Part seconds round up: 599,001 ms is 600 seconds, so 10:00, and 1,500 ms is 0:02.
  const left = [600_000, 599_001, 1_500, 0, -5_000].map((ms) => linkTimeLeft(ms, 0));
  assert.deepEqual(left, ['10:00', '10:00', '0:02', '0:00', '0:00']);
});
