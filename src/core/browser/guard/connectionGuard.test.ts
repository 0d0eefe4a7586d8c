/*
 * Runs the real guard on a loopback port and speaks raw HTTP to it over sockets, so the assertions
 * see the very bytes that a browser would get. The resolver and, by default, the dial are local
 * functions that write down what they were asked, and a dial to any address ends at one small
 * server of the test. A test therefore checks two sides: the answer the browser reads, and the
 * names resolved, addresses dialed and refusals reported behind it. Servers, guards and sockets
 * put their closing function on one shared list, which is emptied after each test.
 */
import assert from 'node:assert/strict';
import { createServer as createHttpServer } from 'node:http';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { afterEach, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { GUARD_ERROR_HEADER, GUARD_SIGN_IN_HOST } from '../../../shared/browser/engine.ts';
import { type ConnectionGuard, type GuardOptions, startConnectionGuard } from './connectionGuard.ts';

const closing: (() => void)[] = [];
afterEach(() => {
  // Taking the entries out with splice leaves the list empty, so the next test doesn't close these
  // again.
  for (const close of closing.splice(0)) close();
});

/** A guard in front of one site, which every address that takes connections leads to. */
async function guarded(
  answers: Readonly<Record<string, readonly string[]>>,
  options: Partial<GuardOptions> & { readonly site?: number; readonly dead?: readonly string[] } = {},
) {
  const { site = 0, dead = [], ...others } = options;
  const dialed: string[] = [];
  const resolved: string[] = [];
  const refused: unknown[] = [];
  const guard = await startConnectionGuard({
    // A refusal becomes a plain tuple of host, kind, answers and listed, so whole lists compare
    // with deepEqual; the port is left out.
    onRefused: ({ host, kind, answers: found, listed }) =>
      refused.push([host, kind, found.map(({ address, kind: where }) => `${address} ${where}`), listed]),
    listed: (host) => host.endsWith('.corp.example'),
    lookup: async (host) => {
      resolved.push(host);
      // A name without an entry rejects, which the guard turns into "unresolved".
      return answers[host] ?? Promise.reject(new Error('ENOTFOUND'));
    },
    connect: async (address, port) => {
      // Noted before the dead check, so a failed attempt counts as dialed too.
      dialed.push(`${address} ${port}`);
      if (dead.includes(address)) throw new Error('Nobody is there.');
      const socket = connect(site, '127.0.0.1');
      await new Promise((resolve) => socket.once('connect', resolve));
      return socket;
    },
    ...others,
  });
  closing.push(guard.close);
  return { guard, dialed, resolved, refused };
}

async function listening(server: { listen(port: number, host: string, done: () => void): unknown }) {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  // The parameter type asks for listen alone, which lets both TCP and HTTP servers in. The two
  // methods are taken off their object here and need call(server) to find it again.
  const { address, close } = server as ReturnType<typeof createServer>;
  closing.push(() => close.call(server));
  return (address.call(server) as AddressInfo).port;
}

const signIn = ({ username, password }: ConnectionGuard) =>
  `Proxy-Authorization: Basic ${btoa(`${username}:${password}`)}\r\n`;

/** Sends one request as it stands and answers everything that comes back until `until`, or the end. */
function said(guard: ConnectionGuard, text: string, until = ''): Promise<{ text: string; socket: Socket }> {
  // Settles on the first of three events: the marker is heard, the socket fails, or it closes. The
  // data listener stays on afterwards, so a tunnel keeps flowing for the caller.
  const socket = connect(guard.port, guard.host, () => socket.write(text));
  closing.push(() => socket.destroy());
  return new Promise((resolve) => {
    let heard = '';
    const done = () => resolve({ text: heard, socket });
    socket.on('data', (chunk) => {
      heard += chunk;
      // Every string includes the empty one, so without the first check a call with no marker
      // would settle at the first chunk instead of at the end.
      if (until && heard.includes(until)) done();
    });
    socket.on('error', done).on('close', done);
  });
}

/**
 * "HTTP/1.1 403 Forbidden" split at spaces gives 403 as its second part. It waits for the
 * connection to close, so it suits answers that end it; no answer gives NaN, which equals no
 * status.
 */
const statusOf = async (guard: ConnectionGuard, text: string) =>
  Number((await said(guard, text)).text.split(' ')[1]);

test('only the browser that has the sign-in gets further than the guard itself', async () => {
  const { guard, resolved, refused } = await guarded({});
  // Same length as the real password, with a last character that base64url never uses, so the
  // length check passes and the comparison of the bytes itself has to refuse it.
  const wrong = signIn({ ...guard, password: `${guard.password.slice(0, -1)}!` });
  for (const shown of ['', wrong]) {
    for (const ask of ['CONNECT shop.example:443', 'GET http://shop.example/']) {
      const { text } = await said(guard, `${ask} HTTP/1.1\r\n${shown}\r\n`);
      assert.match(text, /^HTTP\/1\.1 407 [\s\S]*Proxy-Authenticate: Basic realm="task browser"/, ask);
    }
  }
  const known = `CONNECT ${GUARD_SIGN_IN_HOST}:443 HTTP/1.1\r\n${signIn(guard)}\r\n`;
  assert.equal(await statusOf(guard, known), 204);
  // Plain http to a public name stops before anything is resolved, which is why the refusal list
  // below stays empty despite the 403.
  assert.equal(await statusOf(guard, `GET http://shop.example/ HTTP/1.1\r\n${signIn(guard)}\r\n`), 403);
  assert.deepEqual([resolved, refused], [[], []]);
});

test('a connection goes to the very address that was checked, and never to a private one', async () => {
  const site = await listening(
    createServer((socket) => socket.on('data', (data) => socket.end(`<${data}>`))),
  );
  const { guard, dialed, refused } = await guarded(
    {
      'mixed.example': ['10.0.0.7', '1.1.1.1'],
      'inside.example': ['192.168.1.5', '127.0.0.1', '198.18.0.1'],
      'down.example': ['10.0.0.7', '1.0.0.1'],
      'wiki.corp.example': ['169.254.169.254', '127.0.0.1', '10.0.0.8'],
    },
    { site, dead: ['1.0.0.1'] },
  );
  const ask = (target: string) => `CONNECT ${target} HTTP/1.1\r\n${signIn(guard)}\r\n`;
  const { text, socket } = await said(guard, ask('mixed.example:8443'), '\r\n\r\n');
  assert.equal(text, 'HTTP/1.1 200 Connection Established\r\n\r\n');
  const echoed = new Promise((resolve) => socket.on('data', (data) => resolve(`${data}`)));
  socket.write('hello');
  assert.equal(await echoed, '<hello>');
  await said(guard, ask('wiki.corp.example:443'), '200');
  assert.deepEqual(dialed, ['1.1.1.1 8443', '10.0.0.8 443']);
  assert.deepEqual(refused, []);
  // 403 stands for an address that may not be reached, 502 for a name without addresses or a dial
  // that failed. The order matters: the refusals below are compared in it.
  const statuses = {
    'inside.example:443': 403,
    'down.example:443': 502,
    'nowhere.example:443': 502,
    '10.0.0.7:443': 403,
    '[fe80::1]:443': 403,
    '127.0.0.1:5173': 403,
    'localhost:5173': 403,
    '0.0.0.0:5173': 403,
    '[::ffff:127.0.0.1]:5173': 403,
  };
  for (const [target, status] of Object.entries(statuses)) {
    assert.equal(await statusOf(guard, ask(target)), status, target);
  }
  assert.equal(dialed.length, 3, 'only the public address of down.example was tried');
  assert.deepEqual(refused.slice(0, 4), [
    ['inside.example', 'private', ['192.168.1.5 private', '127.0.0.1 local', '198.18.0.1 stand-in'], false],
    ['down.example', 'unreachable', ['10.0.0.7 private', '1.0.0.1 public'], false],
    ['nowhere.example', 'unresolved', [], false],
    ['10.0.0.7', 'private', [], false],
  ]);
  // The brackets of the asked address are gone in the report.
  assert.deepEqual(refused[4], ['fe80::1', 'private', [], false]);
});

test('a private site that is taken off the list while it is dialed gets nothing', async () => {
  let isListed = true;
  const got: string[] = [];
  const site = await listening(createServer((socket) => socket.on('data', (data) => got.push(`${data}`))));
  const { guard, refused } = await guarded(
    { 'a.example': ['10.0.0.8'] },
    {
      listed: () => isListed,
      connect: async () => {
        // Changes the list between the two times the guard asks for it around a dial, so the open
        // socket must be dropped before the request is written to it.
        isListed = false;
        return connect(site, '127.0.0.1');
      },
    },
  );
  assert.equal(await statusOf(guard, `GET http://a.example/ HTTP/1.1\r\n${signIn(guard)}\r\n`), 403);
  assert.deepEqual([got, refused], [[], [['a.example', 'private', ['10.0.0.8 private'], true]]]);
});

test('plain http reaches private sites and opened ports as the browser sent it, without the sign-in', async () => {
  const seen: string[] = [];
  const site = await listening(
    createHttpServer((request, response) => {
      seen.push(`${request.method} ${request.url} ${request.rawHeaders.join(' ')}`);
      request.on('data', (data) => seen.push(`${data}`));
      // Ends the connection without a response, for the lost form at the end of this test.
      if (request.url === '/dies') request.socket.destroy();
      else request.on('end', () => response.writeHead(201, { 'x-a': 'b' }).end('made'));
    }),
  );
  const { guard, dialed } = await guarded(
    { 'wiki.corp.example': ['10.0.0.8'] },
    { site, local: (host, port) => host === 'localhost' && port === 5173, dead: ['::1'] },
  );
  const ask = (line: string, host: string) =>
    `${line} HTTP/1.1\r\nHost: ${host}\r\nProxy-Connection: keep-alive\r\n${signIn(guard)}X-Own: 1\r\nContent-Length: 2\r\nConnection: close\r\n\r\nhi`;
  const { text } = await said(guard, ask('POST http://wiki.corp.example/a?b', 'wiki.corp.example'));
  assert.match(text, /^HTTP\/1\.1 201 [\s\S]*x-a: b[\s\S]*made/);
  await said(guard, ask('POST http://localhost:5173/', 'localhost:5173'));
  assert.deepEqual(dialed, ['10.0.0.8 80', '::1 5173', '127.0.0.1 5173']);
  // Both Proxy- headers are missing here, while the others keep their order and spelling.
  const headers = (host: string) => `Host ${host} X-Own 1 Content-Length 2 Connection close`;
  assert.deepEqual(seen, [
    `POST /a?b ${headers('wiki.corp.example')}`,
    'hi',
    `POST / ${headers('localhost:5173')}`,
    'hi',
  ]);
  const { text: lost } = await said(guard, ask('POST http://localhost:5173/dies', 'localhost:5173'));
  assert.match(lost, /^HTTP\/1\.1 502 /, 'an unanswered form would be sent again');
  assert.match(lost, new RegExp(`${GUARD_ERROR_HEADER}: ERR_EMPTY_RESPONSE`));
});

test("a page's socket to an opened port shows whose page it is before a word of it arrives", async () => {
  const got: string[] = [];
  const site = await listening(createServer((socket) => socket.on('data', (data) => got.push(`${data}`))));
  const own = 'http://localhost:5173';
  // The default stands in for the first question, asked without an origin before the dial, and
  // lets it pass. An unreadable origin comes as an empty string, which doesn't trigger the
  // default, so it is refused.
  const { guard, refused } = await guarded({}, { site, local: (_host, _port, from = own) => from === own });
  const open = async (words: string, ...rest: string[]) => {
    const ask = `CONNECT localhost:5173 HTTP/1.1\r\n${signIn(guard)}\r\n`;
    const { socket } = await said(guard, ask, '\r\n\r\n');
    // Listens before the words are sent, so a quick close isn't missed.
    const ended = new Promise((resolve) => socket.on('close', resolve));
    socket.write(words);
    for (const more of rest) {
      // A turn of the event loop between writes lets the pieces arrive apart.
      await turn();
      socket.write(more);
    }
    return { socket, ended };
  };
  await (await open(`GET /other HTTP/1.1\r\nOrigin: http://localhost:4000\r\n\r\n`)).ended;
  await (await open(`GET /none HTTP/1.1\r\n\r\n`)).ended;
  // A browser's first words over TLS, cut short: without "h2" they open a socket.
  await (await open('\x16\x03\x01\x00\x09\x08http/1.1')).ended;
  assert.deepEqual([got, refused.length], [[], 3]);
  // The header name is cut in two, so the origin is found only if the guard gathers pieces up to
  // the blank line.
  const { socket } = await open('GET /own HTTP/1.1\r\nOri', `gin: ${own}\r\n\r\n`);
  while (got.length === 0) await turn();
  assert.match(got.join(''), /^GET \/own [\s\S]*5173\r\n\r\n$/);
  const ended = new Promise((resolve) => socket.on('close', resolve));
  // Closing also ends tunnels that are in use, not just the listening port; a second close does no
  // harm.
  guard.close();
  await ended;
  await assert.rejects(fetch(`http://127.0.0.1:${guard.port}`));
  guard.close();
});
