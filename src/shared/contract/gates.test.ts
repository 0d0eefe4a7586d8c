import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  CHANGE_PRESENTATIONS_SINCE,
  type ContractClient,
  contractAccess,
  homeHearsWhileReading,
  sideToUpdate,
  speaksChangePresentations,
  takesWork,
} from './gates.ts';
import { PROTOCOL_VERSION, speaksSince } from './version.ts';

test('a client reads, or changes things too, by its major and what it is', () => {
  const home = { version: '3.2.0', viewFloor: 2 };
  const cases: [ContractClient, 'full' | 'read'][] = [
    [{ version: '3.0.1', kind: 'work' }, 'full'],
    [{ version: '2.9.0', kind: 'work' }, 'read'],
    [{ version: '4.0.0', kind: 'work' }, 'read'],
    [{ version: '2.9.0', kind: 'view' }, 'read'],
    [{ version: '2.9.0' }, 'read'],
    [{ version: '2.9.0', kind: 'phone' }, 'full'],
    [{ version: '1.9.0', kind: 'phone' }, 'read'],
    [{ version: '4.0.0', kind: 'phone' }, 'read'],
    [{ version: 'new', kind: 'phone' }, 'read'],
    [{ kind: 'view' }, 'read'],
    [{ version: '99.0.0', kind: 'local' }, 'full'],
  ];
  for (const [client, access] of cases) {
    assert.equal(contractAccess(client, home), access, JSON.stringify(client));
  }
});

test('only a computer of the same major that can hold work is sent any', () => {
  assert.deepEqual(
    ['3.0.1', '3.0.0', '2.9.0', '4.0.0', 'soon'].map((version) => takesWork(version, '3.2.0')),
    [true, false, false, false, false],
  );
  assert.ok(takesWork(PROTOCOL_VERSION));
});

test('a feature is used from its gate on, by whole numbers', () => {
  assert.deepEqual(
    ['8.7.0', '8.12.0', CHANGE_PRESENTATIONS_SINCE, PROTOCOL_VERSION].map(speaksChangePresentations),
    [false, false, true, true],
  );
  assert.ok(speaksSince('1.100.0', '1.76.0') && !speaksSince('1.9.99', '1.76.0'));
  assert.ok(!speaksSince('1.76', '1.76.0') && !speaksSince(undefined, '1.0.0'));
  assert.deepEqual(
    [sideToUpdate('16.0.0', '15.2.0'), sideToUpdate('16.0.0', '16.1.0')],
    ['there', undefined],
  );
});

test('a view that may only read still sends its messages where the home hears them', () => {
  assert.ok(homeHearsWhileReading('2.0.0', ['messages-while-reading'], '3.0.0'));
  assert.ok(homeHearsWhileReading(undefined, ['messages-while-reading']));
  assert.ok(homeHearsWhileReading('16.0.0') && homeHearsWhileReading('5.0.0', [], '4.0.0'));
  assert.ok(!homeHearsWhileReading() && !homeHearsWhileReading('15.0.0', [], '15.0.0'));
});
