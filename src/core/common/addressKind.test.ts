/*
 * Sorts sample addresses into their expected kinds, with IPv4 addresses carried inside IPv6 ones
 * among them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { addressKind } from './addressKind.ts';

test('an address is told apart by where it leads, however it is written', () => {
  const cases = {
    local: ['127.0.0.1', '127.8.0.1', '::1', '::ffff:127.0.0.1', '64:ff9b::7f00:1'],
    private: ['10.1.2.3', '172.31.0.1', '192.168.1.9', '100.64.0.9', 'fd00::5', '::ffff:10.0.0.1'],
    public: ['1.1.1.1', '172.32.0.1', '2606:4700::1111', '64:ff9b::101:101'],
    'stand-in': ['198.18.0.42', '198.19.255.255'],
    metadata: ['169.254.169.254', '100.100.100.200', '64:ff9b::a9fe:a9fe', 'fd00:ec2::254'],
    reserved: [
      '0.0.0.0',
      '::',
      '169.254.1.1',
      'fe80::1%lo',
      'fe80::1',
      '224.0.0.1',
      '255.255.255.255',
      '2002:7f00:1::',
      'models.corp',
      '',
    ],
  } as const;
  for (const [kind, addresses] of Object.entries(cases)) {
    for (const address of addresses) assert.equal(addressKind(address), kind, address);
  }
});
