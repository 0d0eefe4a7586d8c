import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type BrowserReach,
  checkOpenable,
  decidePageRequest,
  hasLocalTarget,
  hasSharedTarget,
  isLoopbackHost,
} from './destinations.ts';
import { listsPrivateSite, PrivateSites } from './privateSites.ts';

const isListed = (host: string) => listsPrivateSite(['wiki.corp.example', '.lab.example'], host);

test('only names and addresses of this computer itself are loopback hosts', () => {
  for (const host of ['localhost', 'app.localhost', '127.0.0.1', '127.9.9.9', '[::1]'])
    assert(isLoopbackHost(host), host);
  for (const host of ['localhost.example', '128.0.0.1', '[::2]', '[::ffff:7f00:1]', 'mylocalhost', '::1'])
    assert(!isLoopbackHost(host), host);
});

test('a crewmate opens its own pages, websites over https and private sites, and is told what to open instead', () => {
  const opened = {
    '  http://localhost:5173/a?b=c  ': 'http://localhost:5173',
    'https://app.localhost/': 'https://app.localhost:443',
    'http://127.0.0.1': 'http://127.0.0.1:80',
    'http://[::1]:4000/': 'http://[::1]:4000',
    'https://shop.example/cart': 'https://shop.example:443',
    'https://1.1.1.1/': 'https://1.1.1.1:443',
    'http://wiki.corp.example/': 'http://wiki.corp.example:80',
    'http://a.lab.example:8080': 'http://a.lab.example:8080',
  };
  for (const [address, origin] of Object.entries(opened)) {
    assert.deepEqual(checkOpenable(address, isListed), { allowed: true, origin }, address);
  }
  const refused: Readonly<Record<string, RegExp>> = {
    'localhost:5173': /whole web address/,
    'open the page': /whole web address/,
    '/etc/passwd': /whole web address/,
    'file:///etc/passwd': /whole web address/,
    'http:localhost': /whole web address/,
    'http://0.0.0.0:8000/x': /http:\/\/localhost:8000\/x/,
    'http://shop.example/cart?a=b':
      /over plain http only when it is a private site the captain allowed.*https:\/\/shop\.example\/cart\?a=b/,
  };
  const own = ['192.168.1.5', '10.0.0.2', '169.254.169.254', '[fe80::1]', '[::ffff:127.0.0.1]'];
  for (const host of own) {
    assert.match(reasonOf(`http://${host}/`), /private network/);
    assert.match(reasonOf(`https://${host}/`), /private network/);
  }
  for (const [address, reason] of Object.entries(refused)) assert.match(reasonOf(address), reason, address);
});

test("a page reaches what its own crewmate opened and no other task's project", () => {
  const origins = new Set(['http://localhost:5173']);
  const decided = (url: string) =>
    decidePageRequest({ url, topLevel: true }, { origins, reached: new Set(), isListed, withCaptain: false });
  const allowed = [
    ...['data:text/plain,a', 'blob:http://localhost:5173/1', 'about:blank', 'http://localhost:5173/main.js'],
    ...[
      'ws://localhost:5173/hot',
      'https://fonts.example/a.woff2',
      'wss://live.example/',
      'https://1.1.1.1/',
    ],
  ];
  for (const address of allowed) assert.deepEqual(decided(address), { allowed: true }, address);
  const refused = {
    'http://localhost:4000/': 'unopened-port',
    'https://localhost:5173/': 'unopened-port',
    'http://127.0.0.1:5173/': 'unopened-port',
    'ws://localhost:4000/': 'unopened-port',
    'http://0.0.0.0:4000/': 'private-address',
    'https://10.0.0.7/': 'private-address',
    'http://shop.example/': 'plain-http',
    'ws://shop.example/': 'plain-http',
    'file:///etc/passwd': 'no-website',
  };
  for (const [address, kind] of Object.entries(refused)) {
    const decision = decided(address);
    assert.equal(decision.allowed ? 'allowed' : decision.kind, kind, address);
  }
});

test('a sign-in in the hands of the captain leads back to a program here, and that program may go on', () => {
  const reach: BrowserReach = { origins: new Set(), reached: new Set(), isListed, withCaptain: true };
  const back = 'http://127.0.0.1:8976/callback?code=1';
  const reached = { allowed: true, reach: 'http://127.0.0.1:8976' };
  assert.deepEqual(decidePageRequest({ url: back, topLevel: true }, reach), reached);
  const others = [
    decidePageRequest({ url: back, topLevel: false }, reach),
    decidePageRequest({ url: back, topLevel: true }, { ...reach, withCaptain: false }),
  ];
  for (const decision of others) {
    assert.deepEqual(decision, { allowed: false, host: '127.0.0.1:8976', kind: 'unopened-port' });
  }
  const since = { ...reach, withCaptain: false, reached: new Set([reached.reach]) };
  assert(decidePageRequest({ url: back, topLevel: false }, since).allowed);
  assert(decidePageRequest({ url: 'http://a.lab.example/', topLevel: true }, reach).allowed);
});

test('the guard lets a port through only under the name that was opened', () => {
  const origins = ['http://localhost:5173', 'https://[::1]:443'];
  assert(hasLocalTarget(origins, 'localhost', 5173));
  assert(hasLocalTarget(origins, '::1', 443));
  for (const [host, port] of [
    ['localhost', 5174],
    ['127.0.0.1', 5173],
    ['[::1]', 5173],
    ['a.localhost', 5173],
    ['%', 5173],
  ] as const)
    assert(!hasLocalTarget(origins, host, port), host);
  const browsers = [
    new Set(['http://localhost:5173', 'http://localhost:9000']),
    new Set(['http://localhost:4000']),
  ];
  const reaches = (port: number, from?: string) => hasSharedTarget(browsers, 'localhost', port, from);
  assert(reaches(4000) && reaches(9000, 'http://localhost:5173') && !reaches(5000));
  for (const from of ['http://localhost:5173', 'https://shop.example', 'null', ''])
    assert(!reaches(4000, from), from);
});

test('private sites are names of two or more parts, each listed once', () => {
  let saved: readonly string[] = [];
  const sites = new PrivateSites({ read: () => saved, write: (next) => (saved = next) });
  const heard: (readonly string[])[] = [];
  sites.onChange((list) => heard.push(list));
  const outcomes = ['*.Corp.Example', 'wiki.home.example', '.corp.example', 'intranet', '10.0.0.1', '*.0.1'];
  assert.deepEqual(
    [...outcomes, '[fe80::1]', 'a b.c', 'a.example/x'].map((text) => sites.add(text)),
    ['added', 'added', 'listed', 'one-part', 'address', 'address', 'address', 'one-part', 'one-part'],
  );
  assert.deepEqual(saved, ['.corp.example', 'wiki.home.example']);
  assert(sites.lists('a.corp.example') && !sites.lists('corp.example') && !sites.lists('acorp.example'));
  assert(sites.remove('*.corp.example') && !sites.remove('gone.example'));
  assert.deepEqual([heard.length, saved], [3, ['wiki.home.example']]);
});

function reasonOf(address: string): string {
  const decision = checkOpenable(address, isListed);
  return decision.allowed ? 'allowed' : decision.reason;
}
