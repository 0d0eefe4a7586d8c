import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isSafeCardHref, trimTrailingUrlPunctuation } from './links.ts';

test('an address in a sentence ends before what belongs to the sentence', () => {
  for (const [match, url] of [
    ['https://a.example/path.', 'https://a.example/path'],
    ['https://a.example/path,', 'https://a.example/path'],
    ['https://a.example/Foo_(bar)', 'https://a.example/Foo_(bar)'],
    ['https://a.example/Foo_(bar)).', 'https://a.example/Foo_(bar)'],
    ['https://a.example/x)', 'https://a.example/x'],
    ['...', ''],
  ] as const) {
    assert.deepEqual(trimTrailingUrlPunctuation(match), { url, trailing: match.slice(url.length) });
  }
});

test('a card opens https anywhere and http only on this computer', () => {
  const safe = [
    'https://a.example',
    'http://localhost:3000/x',
    'http://LOCALHOST/',
    'http://127.0.0.1',
    'http://[::1]/',
    'http://app.localhost',
  ];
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

test('a long run of brackets after an address takes no time', () => {
  const { url } = trimTrailingUrlPunctuation(`https://a.example/${')'.repeat(200_000)}`);
  assert.equal(url, 'https://a.example/');
});
