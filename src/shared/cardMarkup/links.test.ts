import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isSafeCardHref, plainTextBody, splitCardBodyUrls, trimTrailingUrlPunctuation } from './links.ts';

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

test('text splits into links and words that join back to it', () => {
  const text = 'See https://a.example/x), then http://evil.example or http://localhost:1.';
  const parts = splitCardBodyUrls(text);
  assert.equal(parts.map((part) => part.value).join(''), text);
  assert.deepEqual(
    parts.filter((part) => part.type === 'url').map((part) => part.value),
    ['https://a.example/x', 'http://localhost:1'],
  );
});

test('plain text becomes paragraphs whose markup is only ours', () => {
  assert.equal(
    plainTextBody('<b>a</b>\r\nb\n\n\nhttps://a.example/?x=1&y="2"'),
    '<p>&lt;b&gt;a&lt;/b&gt;<br>b</p><p><a href="https://a.example/?x=1&amp;y=">https://a.example/?x=1&amp;y=</a>&quot;2&quot;</p>',
  );
});

test('a long run of brackets after an address takes no time', () => {
  const { url } = trimTrailingUrlPunctuation(`https://a.example/${')'.repeat(200_000)}`);
  assert.equal(url, 'https://a.example/');
});
