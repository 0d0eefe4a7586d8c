/*
 * Plays both ends of the connection between a home and its devices against each other, mostly over
 * real sockets on loopback, with fake time or a hand-made socket where exact timing matters. A
 * typical case sets up a home, pairs devices with it, waits through `until` for contact, then
 * breaks, refuses or slows something and compares what both sides recorded. Those records
 * (`pushes`, `caughtUp`, `asked`) grow as a case goes on, so its steps depend on their order.
 * Waiting for the other end to notice comes before checking that something did not happen.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { connect as connectTcp, createServer as createTcpServer } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { createServer as createTlsServer } from 'node:tls';
import {
  type LinkedHome,
  linkedDevice,
  linkedHome,
  pairedDevice,
} from '../../../test/standins/linkedDevice.ts';
import { PATIENCE_MS } from '../../../test/standins/patience.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { buildPairingLink, PAIRING_LINK_MS, parsePairingLink } from '../../shared/link/pairingLink.ts';
import { announcedIn, dialOrFind } from './announcement.ts';
import { readLocalDoor } from './askLocalDoor.ts';
import { type ClaimRefusedError, claimLink } from './claimLink.ts';
import { dialHome } from './dialHome.ts';
import { webSocketOver } from './frameSocket.ts';
import { createKeyIdentity } from './keyIdentity.ts';
import { HomeOutOfReachError, HomeRefusalError, MaybeArrivedError } from './linkErrors.ts';
import { dialLocalDoor, LocalDoor, localDoorRunOf } from './localDoor.ts';
import { Outbox, type OutboxSocket } from './outbox.ts';
import { dialPinned, HomeKeyMismatchError, postOver } from './pinnedSocket.ts';

/**
 * Looks at once, then again after 5 ms pauses until the deadline. An exception inside `look`
 * escapes immediately instead of counting as "not yet". The final error prints the source text of
 * `look`, which tells which wait ran out.
 */
async function until(look: () => unknown): Promise<void> {
  for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await sleep(5)) if (look()) return;
  throw new Error(`It never came: ${look}`);
}

const isIn = ({ link }: ReturnType<typeof linkedDevice>) => link.state().contact === 'in-reach';

test('a home listens only while somebody could come, and each device hears what it missed', async (t) => {
  const world = await linkedHome(t);
  const { home, devices, events } = world;
  // Empty means that not even loopback is bound, the address that the listener otherwise puts
  // first.
  assert.deepEqual(home.listening(), []);
  const grants = [await pairedDevice(world), await pairedDevice(world)] as const;
  // The port is read after pairing, because the listener stores another one in `devices` when the
  // wanted one is taken.
  assert.deepEqual(home.listening(), [`127.0.0.1:${devices.port}`]);
  const [one, other] = [linkedDevice(t, grants[0]), linkedDevice(t, grants[1])];
  await until(() => isIn(one) && isIn(other));
  assert.deepEqual(
    [one.link.state().name, one.link.state().access, one.caughtUp],
    ['Studio', 'full', ['reload']],
  );
  events.emit('amx:event', { type: 'steerwright_note', text: 'one' } as never);
  await until(() => one.pushes.length === 1 && other.pushes.length === 1);

  // Its line breaks, pushes go on, and it comes back for exactly those.
  const gone = new Promise<void>((resolve) =>
    home.onViewDevice(({ contact }) => contact === 'gone' && resolve()),
  );
  one.link.breakLine();
  // The home has to notice the break before the next events go out. Otherwise they could still be
  // written to the old line, and the case would not test catching up.
  await gone;
  for (const text of ['two', 'three']) events.emit('amx:event', { type: 'steerwright_note', text } as never);
  await until(() => one.pushes.length === 3);
  // The first contact has nothing to build on and reloads; the return asks for the gap alone,
  // hence `replay` and not a second `reload`.
  assert.deepEqual(one.caughtUp, ['reload', 'replay']);
  assert.deepEqual(
    one.pushes.map(({ isMissed }) => isMissed),
    [false, true, true],
  );
  // Payloads alone are compared, since `isMissed` differs: this device got two of the three late,
  // the other one was connected throughout.
  const told = ({ pushes }: typeof one) => pushes.map(({ payload }) => payload);
  assert.deepEqual(told(one), told(other));

  // Trailing undefined arguments are dropped on the way: three go in and `['a']` arrives. Plain
  // JSON would have turned the other two into null.
  const asked = one.link.invoke('amx:cards:list', ['a', undefined, undefined]);
  assert.deepEqual(await asked, { ok: true });
  assert.deepEqual(world.asked.at(-1)?.slice(0, 2), ['amx:cards:list', ['a']]);

  // Whoever is removed hears nothing more, and the other one hears what comes right after.
  devices.remove(grants[0].deviceId);
  // Nothing is awaited between the removal and this event, so the removal has to take effect at
  // once for the count of 3 below to hold.
  events.emit('amx:event', { type: 'steerwright_note', text: 'four' } as never);
  await until(() => one.link.state().removed && other.pushes.length === 4);
  assert.equal(one.pushes.length, 3);
  await assert.rejects(one.link.invoke('amx:cards:list', []), HomeOutOfReachError);
  // 401 says that the key is not in a list that could be read. An unreadable list would give 503
  // instead, which says nothing about removal.
  await assert.rejects(
    dialHome(grants[0], grants[0].at),
    (error) => error instanceof HomeRefusalError && error.status === 401,
  );
  assert.equal(await other.link.leave(), true);
  // The listener follows pairing changes in a queue of promises, so its addresses are current only
  // after that queue has run.
  await home.settled();
  assert.deepEqual([devices.list(), home.listening()], [[], []]);
});

test('a click that was cut off is told as perhaps arrived, and never sent twice', async (t) => {
  // Stays unresolved, so a click remains without an answer for as long as the case runs.
  const held = Promise.withResolvers<unknown>();
  let count = 0;
  const world = await linkedHome(t, {
    dispatch: (channel) => {
      count += 1;
      return channel.startsWith('amx:work') ? Promise.resolve(channel) : held.promise;
    },
  });
  const view = linkedDevice(t, await pairedDevice(world));
  const work = linkedDevice(t, await pairedDevice(world, 'work'));
  await until(() => isIn(view) && isIn(work));
  const click = view.link.invoke('amx:cards:act', ['a', 'b']);
  // The click has reached the home by now, so the break falls between its arrival and its answer.
  // That is the moment when the device can't know what happened.
  await until(() => count === 1);
  view.link.breakLine();
  await assert.rejects(click, MaybeArrivedError);
  // A second catch-up proves that the device is back. Checking the count any earlier would miss a
  // click sent again on return.
  await until(() => view.caughtUp.length === 2);
  assert.equal(count, 1);
  // Work waits for the home, whose orders reach that computer the same way.
  work.link.breakLine();
  // Asked right after the break, this waits for the new line and gives the answer, where the click
  // above was rejected.
  assert.equal(await work.link.invoke('amx:work:report', []), 'amx:work:report');
  work.link.answerOrders(async (channel, args) => [channel, ...args]);
  const { deviceId } = work.link.grant;
  assert.deepEqual(await world.home.ask(deviceId, 'amx:session:open', [1]), ['amx:session:open', 1]);
  assert.deepEqual(work.pushes, []);
});

test('nobody gets in without a paired key', async (t) => {
  const world = await linkedHome(t);
  const { home, devices, clock } = world;
  const grant = await pairedDevice(world);
  const address = grant.at;
  // Gives 0 for a connection that opened, and else the HTTP status that refused it. Without an
  // identity, the dialler shows no certificate.
  const connect = async (identity: { key: string; cert: string } | undefined, headers = {}) => {
    const socket = await dialPinned({ address, homeKey: grant.homeKey, identity });
    const status = Promise.withResolvers<number>();
    const connection = webSocketOver(socket, headers);
    connection.on('unexpected-response', (_, { statusCode = 0 }) => status.resolve(statusCode));
    connection.on('open', () => status.resolve(0));
    connection.on('error', () => {});
    t.after(() => connection.terminate());
    return [await status.promise, connection] as const;
  };
  // The server requests a certificate but does not insist on one, so TLS succeeds and the refusal
  // comes as a status on the upgrade.
  assert.equal((await connect(undefined))[0], 401);
  assert.equal((await connect(createKeyIdentity()))[0], 401);
  // The key is paired here, yet the origin is checked before `admit` is asked, so 403 wins.
  assert.equal((await connect(grant, { origin: 'https://evil.example' }))[0], 403);
  // A call before any greeting, text that is not JSON, and a greeting without a protocol version:
  // all three end the connection with 4400.
  for (const first of [
    '{"t":"invoke","id":1,"channel":"amx:cards:list","args":[]}',
    'hello',
    '{"t":"hello"}',
  ]) {
    const [, connection] = await connect(grant);
    connection.send(first);
    assert.equal(await new Promise((resolve) => connection.on('close', resolve)), 4400, first);
  }
  assert.deepEqual(world.asked, []);

  // An impostor at the address gets no code.
  const heard: Buffer[] = [];
  // It has a fresh key of its own, so its pin differs from the one in the link. Whatever a dialler
  // sends after the handshake lands in `heard`.
  const impostor = createTlsServer({ ...createKeyIdentity() }, (socket) => {
    socket.on('data', (data) => heard.push(Buffer.from(data)));
    socket.on('error', () => {});
  }).listen(0, '127.0.0.1');
  t.after(() => impostor.close());
  await new Promise((resolve) => impostor.once('listening', resolve));
  const bound = impostor.address();
  const { link } = devices.invite({ kind: 'view' });
  const parsed = parsePairingLink(link);
  assert.ok(parsed && typeof bound === 'object' && bound);
  const at = `127.0.0.1:${bound.port}`;
  const claim = { kind: 'view', name: 'Laptop' } as const;
  await assert.rejects(dialPinned({ address: at, homeKey: parsed.key }), HomeKeyMismatchError);
  // The impostor's address stands first and the real one second, so the claim has to pass over a
  // wrong key and go on to the next address.
  const joined = await claimLink(buildPairingLink({ ...parsed, at, also: [parsed.at] }), claim);
  assert.equal(joined.at, parsed.at);
  assert.deepEqual(heard, []);

  const refusals: string[] = [];
  // `asked` replaces parts of the valid claim. A claim that succeeds adds nothing, so the list
  // compared below would come out shorter.
  const refusal = async (text: string, asked: object = claim) => {
    await claimLink(text, { ...claim, ...asked }).catch((error: ClaimRefusedError) =>
      refusals.push(error.refused),
    );
  };
  await refusal(link);
  await refusal('https://ambrovex.example');
  await refusal(devices.invite({ kind: 'work' }).link);
  // The name holds a character that reverses the direction of text, which could make a device look
  // like another one in a list.
  await refusal(devices.invite({ kind: 'view' }).link, { name: 'Lap\u202etop' });
  await refusal(devices.invite({ kind: 'work' }).link, { kind: 'work', user: { name: 'me', uid: 0 } });
  const old = devices.invite({ kind: 'view' }).link;
  // Moved after the link was made, and as the last step, so that the refusals before it have other
  // reasons than age.
  clock.ahead = PAIRING_LINK_MS;
  await refusal(old);
  assert.deepEqual(refusals, ['used', 'not-a-link', 'kind', 'malformed', 'same-user', 'expired']);
  await home.settled();
});

test('a home that moved to another address is found by what the network says of it', async (t) => {
  const printed = [
    '+;eth0;IPv4;Studio\\032Mac;_ambrovex._tcp;local',
    '=;eth0;IPv4;Studio\\032Mac;_ambrovex._tcp;local;studio.local;192.168.1.20;47118;',
    '=;wlan0;IPv4;Studio\\032Mac;_ambrovex._tcp;local;studio.local;192.168.1.20;47118;"a=b;c"',
    '=;eth0;IPv6;Studio\\032Mac;_ambrovex._tcp;local;studio.local;fd00::12;47118;',
    '=;eth0;IPv6;Other;_ambrovex._tcp;local;other.local;fe80::12;47118;',
    '=;eth0;IPv4;Evil;_ambrovex._tcp;local;evil.example;93.184.216.34;443;',
    '=;eth0;IPv4;Evil;_ambrovex._tcp;local;evil.local;192.168.1.9;0;',
  ];
  // Two of seven lines remain. The `+` line has no address yet, and the wlan0 line repeats the
  // first result. The `fe80` address, the public address and port 0 are left out. IPv6 gets
  // brackets, so that its port can be told apart.
  assert.deepEqual(announcedIn(printed.join('\n')), ['192.168.1.20:47118', '[fd00::12]:47118']);

  const world = await linkedHome(t);
  const grant = await pairedDevice(world);
  let looks = 0;
  // The first address found is dead as well, so the search has to try further ones. `looks` shows
  // that one search was enough.
  const dial = dialOrFind(async () => {
    looks += 1;
    return ['127.0.0.1:1', grant.at];
  });
  const device = linkedDevice(t, { ...grant, at: '127.0.0.1:2' }, { dial });
  await until(() => isIn(device));
  assert.deepEqual([looks, device.link.addresses()[0]], [1, grant.at]);
});

test('strangers who only hold connections open keep nobody out, and a wrong key at the door ends nothing', async (t) => {
  const world = await linkedHome(t);
  const grant = await pairedDevice(world);
  const { port } = world.devices;
  // The server keeps at most 256 connections that nobody admitted. With all 1,000 open at once,
  // the 744 oldest would be dropped, one for each newcomer beyond the limit.
  const strangers = Array.from({ length: 1_000 }, () => {
    const socket = connectTcp(port, '127.0.0.1');
    socket.on('error', () => {});
    return socket;
  });
  t.after(() => {
    for (const stranger of strangers) stranger.destroy();
  });
  // A stranger may be dropped early, so closing settles its wait as well as connecting does.
  await Promise.all(
    strangers.map(
      (stranger) => new Promise((resolve) => stranger.once('connect', resolve).once('close', resolve)),
    ),
  );
  // Plain HTTP on a port that speaks TLS alone fails the handshake, so this upgrade does not get
  // as far as `admit`.
  strangers[999]?.write('GET /connection HTTP/1.1\r\nUpgrade: websocket\r\n\r\n');
  // The device starts out as a stranger too, and pushes out an older one if the places are full.
  // Its accepted upgrade takes it off that list.
  const device = linkedDevice(t, grant);
  await until(() => isIn(device));
  assert.deepEqual(world.asked, []);

  const folder = testFolder(t);
  const door = await LocalDoor.open({
    ...{ folder, run: { pid: 7, startedAt: '2026-12-31T00:00:00Z' }, connected: () => {} },
    command: (_, response) => response.end('0\ndone'),
  });
  t.after(() => door.close());
  const read = readLocalDoor(folder);
  assert(read);
  // The last key has 64 characters but 128 bytes in UTF-8, so its length depends on how it is
  // measured. It must still get a plain 401.
  for (const [key, status] of [
    [read.key, 200],
    ['0'.repeat(64), 401],
    ['é'.repeat(64), 401],
  ] as const) {
    const socket = await dialPinned({ address: read.address, homeKey: read.pin });
    assert.equal((await postOver(socket, '/command', {}, { 'x-ambrovex-key': key })).status, status, key);
  }
});

test('a message larger than the line is fast ends no connection, and a frozen home is noticed', async (t) => {
  const world = await linkedHome(t, { pingMs: 100 });
  const grant = await pairedDevice(world);
  // Some megabytes a second, in both directions.
  const proxy = createTcpServer((near) => {
    const far = connectTcp(world.devices.port, '127.0.0.1');
    for (const [from, to] of [
      [near, far],
      [far, near],
    ] as const) {
      from.on('error', () => {}).on('close', () => to.destroy());
      from.on('data', (data) => {
        // Data vanishes while both sockets stay open, so neither end sees a close. Unanswered
        // pings are the sign that is left.
        if (isFrozen) return;
        to.write(data);
        from.pause();
        // 8,000 bytes a millisecond: a chunk of 64 KiB holds its direction up for about 8 ms.
        setTimeout(() => from.resume(), data.length / 8_000);
      });
    }
  }).listen(0, '127.0.0.1');
  // The proxy reads this when data arrives, which is after this line has run, as nobody has its
  // port yet.
  let isFrozen = false;
  t.after(() => proxy.close());
  await new Promise((resolve) => proxy.once('listening', resolve));
  const bound = proxy.address();
  assert(typeof bound === 'object' && bound);
  const at = `127.0.0.1:${bound.port}`;
  const device = linkedDevice(t, { ...grant, at }, { pingMs: 100 });
  await until(() => isIn(device));
  // 6 MiB take about 790 ms at the proxy's pace, nearly eight ping intervals, so a ping stuck
  // behind the message must not count as silence.
  const picture = 'x'.repeat(6 * 1024 * 1024);
  await device.link.invoke('amx:converse', [{ text: picture }]);
  world.events.emit('amx:event', { type: 'steerwright_note', text: picture } as never);
  await until(() => device.pushes.length === 1);
  // One `reload` and one call show that the line held throughout: no return, and nothing sent
  // twice.
  assert.deepEqual([device.caughtUp, world.asked.length], [['reload'], 1]);
  isFrozen = true;
  await until(() => device.link.state().contact === 'closed');
  await until(() => !world.home.viewInReach(grant.deviceId));
});

test('a damaged list lets nobody in, is left as it is, and has no device forget its home', async (t) => {
  const world = await linkedHome(t);
  const grant = await pairedDevice(world);
  const path = join(world.folder, 'devices.json');
  // The home is closed first, so that it can't write its list over the damaged file.
  await world.home.close();
  // Cutting off the last 20 characters leaves JSON that doesn't parse, while the device's ID still
  // stands in it.
  writeFileSync(path, readFileSync(path, 'utf8').slice(0, -20));
  const { DevicePairing } = await import('../devices/devicePairing.ts');
  const problems: string[] = [];
  const devices = new DevicePairing({
    ...{ dir: world.folder, now: Date.now, ownUid: 0, port: world.devices.port },
    ...{ interfaces: () => ({}), schedule: () => () => {}, onProblem: (line: string) => problems.push(line) },
  });
  assert.equal(problems.length, 1);
  // An invitation has to fail rather than start a new list, which would wipe out the devices in
  // the old one.
  assert.throws(() => devices.invite({ kind: 'view' }));
  assert.ok(readFileSync(path, 'utf8').includes(grant.deviceId));
});

test('the door opens for this account alone, and for this run', async (t) => {
  const folder = testFolder(t);
  const world: LinkedHome = await linkedHome(t);
  // Both openings name the same run, so a key that differs afterwards comes from the opening
  // itself.
  const open = () =>
    LocalDoor.open({
      ...{ folder, run: { pid: 7, startedAt: '2026-12-31T00:00:00Z' } },
      connected: (socket) => world.home.adopt(socket),
      command: (_, response) => response.end('0\ndone'),
    });
  const door = await open();
  const connection = await dialLocalDoor(folder);
  assert.deepEqual(localDoorRunOf(connection)?.pid, 7);
  const frames: string[] = [];
  connection.on('message', (data) => frames.push(data.toString()));
  connection.send('{"t":"hello","protocolVersion":"11.0.0"}');
  // Sent without waiting for the welcome, so the home has to take the greeting first and answer in
  // that order.
  connection.send('{"t":"invoke","id":1,"channel":"amx:cards:act","args":["a","b"]}');
  await until(() => frames.length === 2);
  assert.match(frames[0] ?? '', /"access":"full"/);
  assert.match(frames[1] ?? '', /"ok":true/);
  // The third entry tells who asked: somebody at the door acts as the captain, not as a paired
  // device.
  assert.deepEqual(world.asked.at(-1)?.[2], { kind: 'captain' });
  const earlier = readLocalDoor(folder);
  door.close();
  const next = await open();
  t.after(() => next.close());
  assert.notEqual(readLocalDoor(folder)?.key, earlier?.key);
});

test('a slow device is never sent more than it answers', (t: TestContext) => {
  const clock = { now: 0 };
  const written: { bytes: number; fin: boolean }[] = [];
  const pings: string[] = [];
  const listeners = new Map<string, (data: Buffer) => void>();
  const socket = {
    readyState: 1,
    // Calls `done` at once, as if the network took everything, so that pongs alone hold the outbox
    // back.
    send: (data: Buffer, { fin }: { fin: boolean }, done?: () => void) => {
      written.push({ bytes: data.length, fin });
      done?.();
    },
    ping: (name: string) => pings.push(name),
    on: (event: string, listener: (data: Buffer) => void) => listeners.set(event, listener),
  } as unknown as OutboxSocket;
  const outbox = new Outbox(socket, { pieceBytes: 4, aheadMs: 1000, aheadBytes: 48, now: () => clock.now });
  const failures: string[] = [];
  outbox.send('x'.repeat(4000), (error) => failures.push(error?.message ?? ''));
  // One piece of 4 bytes is out with ping 1 behind it, and the other 3,996 bytes wait for its
  // pong.
  assert.deepEqual([written.length, outbox.waiting, pings], [1, 3996, ['1']]);
  const windows: number[] = [];
  for (const ms of [1000, 1, 1, 1, 1, 1]) {
    clock.now += ms;
    // Answers the latest ping, as their names count up from 1.
    listeners.get('pong')?.(Buffer.from(String(pings.length)));
    windows.push(outbox.unanswered);
  }
  // The first pong took 1,000 ms for 4 bytes, so the window stays at 4. Quick pongs then double it
  // to 8, 16 and 32, and `aheadBytes` holds it at 48 where doubling would give 64.
  assert.deepEqual(windows, [4, 8, 16, 32, 48, 48]);
  listeners.get('close')?.(Buffer.alloc(0));
  // The callback hears of the failure once for the whole message, not once a piece, and what
  // waited is let go.
  assert.deepEqual([failures, outbox.waiting], [['The connection closed before this was sent.'], 0]);
  t.diagnostic(`${written.length} pieces`);
});
