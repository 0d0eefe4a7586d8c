/*
 * Checks `isSafeCardHref` against addresses that must open and lookalikes that must not.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isSafeCardHref } from './links.ts';

test('a card opens https anywhere and http only on this computer', () => {
  const safe = [
    'https://a.example',
    'http://localhost:3000/x',
    'http://LOCALHOST/',
    'http://127.0.0.1',
    'http://[::1]/',
    'http://app.localhost',
  ];
  // The host decides, not where "localhost" stands: before an @ it is a user name, and a backslash
  // ends the host as a slash does.
  const unsafe = [
    'http://a.example',
    'http://notlocalhost',
    'http://localhost.evil.example',
    'http://localhost@evil.example/',
    'http://evil.example\\@localhost/',
    'javascript:alert(1)',
    'file:///etc/passwd',
    'https://',
    'words',
  ];
  assert.deepEqual(
    safe.filter((address) => !isSafeCardHref(address)),
    [],
  );
  assert.deepEqual(unsafe.filter(isSafeCardHref), []);
});
