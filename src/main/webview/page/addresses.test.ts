/*
 * Checks the translation between the app's own addresses and the `.invalid` hosts that the browser
 * loads them from. Whole addresses are taken in both directions, while policies, plain text and
 * JSON go only towards the served form, each by its own pattern. Part of the input is there to
 * stay unchanged, since a pattern that matches too much would rewrite foreign addresses or prose.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ownAddress, servedAddress, servedJson, servedPolicy, servedText } from './addresses.ts';

test('an own address is served under its own host and read back the same', () => {
  const cases = [
    ['app-frame://lib/boot.mjs', 'https://lib.app-frame.invalid/boot.mjs'],
    ['app-frame://lib-1.4.0/boot.mjs?x=1#y', 'https://lib-1.4.0.app-frame.invalid/boot.mjs?x=1#y'],
    ['app-model://whisper/onnx/a.onnx', 'https://whisper.app-model.invalid/onnx/a.onnx'],
    ['app-page://window', 'https://window.app-page.invalid'],
  ] as const;
  for (const [own, served] of cases) {
    assert.equal(servedAddress(own), served);
    assert.equal(ownAddress(served), own);
  }
});

test('an address that only looks like an own one is left alone', () => {
  for (const address of ['https://example.com/app-frame://lib/', 'app-framed://lib/', 'data:text/html,x']) {
    assert.equal(servedAddress(address), address);
  }
  // Each one misses the served form in one place: no host before the scheme, more name after
  // `.invalid`, `http`, the name in the path, a port.
  for (const address of [
    'https://app-frame.invalid/',
    'https://lib.app-frame.invalid.example.com/',
    'http://lib.app-frame.invalid/',
    'https://example.com/lib.app-frame.invalid/',
    'https://lib.app-frame.invalid:8080/',
  ]) {
    assert.equal(ownAddress(address), null, address);
  }
});

test('a policy names the served hosts, and a whole scheme means all of them', () => {
  // A bare `app-frame:` captures no host, so `*` stands in for it. The `;` straight after
  // `app-model:` must end that source without a space.
  assert.equal(
    servedPolicy("frame-src 'self' app-frame:; connect-src 'self' app-model:;font-src app-frame://fonts"),
    "frame-src 'self' https://*.app-frame.invalid; connect-src 'self' https://*.app-model.invalid;" +
      'font-src https://fonts.app-frame.invalid',
  );
});

test('text and JSON change only where an address stands', () => {
  assert.equal(
    servedText('url("app-frame://fonts/a.woff2") my-app-frame://x'),
    'url("https://fonts.app-frame.invalid/a.woff2") my-app-frame://x',
  );
  // Keys are translated like values. The note begins with an own address too, but the spaces
  // before its closing quote mark it as words.
  assert.equal(
    servedJson('{"app-frame://lib/a.mjs":"sha256-x","note":"app-frame://lib is the library"}'),
    '{"https://lib.app-frame.invalid/a.mjs":"sha256-x","note":"app-frame://lib is the library"}',
  );
});
