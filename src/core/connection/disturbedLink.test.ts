/*
 * Tries pairing and the link between home and device when something gets in the way: lost answers,
 * removals, a frozen device, a folder that can't be written, a port that is taken. Each test
 * builds its own home with linkedHome and joins devices through pairedDevice or claimLink. What
 * happens arrives over sockets in its own time, so the tests poll with until before they compare.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import {
  type LinkedHome,
  linkedDevice,
  linkedHome,
  pairedDevice,
} from '../../../test/standins/linkedDevice.ts';
import { PATIENCE_MS } from '../../../test/standins/patience.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { CONTRACT_CHANGES } from '../../shared/contract/contractChanges.ts';
import { buildPairingLink, parsePairingLink } from '../../shared/link/pairingLink.ts';
import { asActor } from '../actor.ts';
import { type ClaimRefusedError, claimLink } from './claimLink.ts';
import { dialHome } from './dialHome.ts';
import { createKeyIdentity } from './keyIdentity.ts';
import { dialLocalDoor, LocalDoor } from './localDoor.ts';

/**
 * Looks at once and then every 5 ms until PATIENCE_MS is over. The look has to answer
 * synchronously, as a promise would count as true. The error prints the look's source, which tells
 * which wait failed.
 */
async function until(look: () => unknown): Promise<void> {
  for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await sleep(5)) if (look()) return;
  throw new Error(`It never came: ${look}`);
}

const isIn = ({ link }: ReturnType<typeof linkedDevice>) => link.state().contact === 'in-reach';

/** A line to the home that breaks under so many answers to whoever has just joined. */
async function breakingLine(t: TestContext, { devices }: LinkedHome, broken: number): Promise<string> {
  // Shared by all connections of this line, so a second dial meets what the first one left.
  let left = broken;
  const line = createServer((near) => {
    const far = connect(devices.port, '127.0.0.1');
    // A socket error without a listener would end the test process. Close follows an error, and
    // each end then takes the other down.
    near.on('error', () => {}).on('close', () => far.destroy());
    far.on('error', () => {}).on('close', () => near.destroy());
    near.on('data', (data) => far.write(data));
    far.on('data', (data) => {
      // While nobody has joined, the handshake passes untouched. Once the list has a device, the
      // home has accepted the claim, and what it sends next is the answer to lose.
      if (left === 0 || devices.list().length === 0) return near.write(data);
      left -= 1;
      return near.destroy();
    });
  }).listen(0, '127.0.0.1');
  t.after(() => line.close());
  await once(line, 'listening');
  return `127.0.0.1:${(line.address() as AddressInfo).port}`;
}

test('a device whose answer was lost joins all the same, once, and nobody else with that link', async (t) => {
  // claimLink asks an address twice. With one answer lost, the second ask gets it; with two lost,
  // the first claim fails as unreachable and a second claim with the same key gets it.
  for (const [broken, tries] of [
    [1, 1],
    [2, 2],
  ] as const) {
    const world = await linkedHome(t);
    const link = parsePairingLink(world.devices.invite({ kind: 'view' }).link);
    // breakingLine connects to the home's port, which can still change until the home has settled.
    await world.home.settled();
    assert(link);
    const text = buildPairingLink({ ...link, at: await breakingLine(t, world, broken) });
    const identity = createKeyIdentity();
    const refusals: string[] = [];
    const claim = (options = {}) =>
      claimLink(text, { kind: 'view', name: 'Laptop' }, options).catch((error: ClaimRefusedError) => {
        refusals.push(error.refused);
      });
    let grant = await claim({ identity });
    if (tries === 2) grant = await claim({ identity });
    // Without an identity claimLink makes a new key, so this is somebody else with a link that was
    // used.
    await claim();
    assert.deepEqual(refusals, tries === 2 ? ['unreachable', 'used'] : ['used']);
    assert.deepEqual(
      world.devices.list().map(({ id }) => id),
      [grant?.deviceId],
    );
  }
});

test('a removed device hears its removal and no more, and no link that it made lets anybody in', async (t) => {
  const world = await linkedHome(t, { removalGraceMs: 50 });
  const { devices, home, events, asked } = world;
  // This device stays paired, so the home goes on listening and can still refuse the link below in
  // its own words.
  await pairedDevice(world);
  for (const isFrozen of [false, true]) {
    const grant = await pairedDevice(world);
    const madeBy = grant.deviceId;
    const { link } = devices.invite({ kind: 'view' }, { madeBy });
    const { socket } = await dialHome(grant);
    const heard: string[] = [];
    socket.on('message', (data) => heard.push(JSON.parse(data.toString()).t));
    socket.send(JSON.stringify({ t: 'hello', protocolVersion: '11.0.0', changes: CONTRACT_CHANGES.names }));
    await until(() => heard.length === 1);
    // A paused socket reads nothing, so neither the farewell nor the close gets through to this
    // device until it resumes.
    if (isFrozen) socket.pause();

    devices.remove(madeBy);
    // Out of reach at once, before the line has closed. The event and the request that follow must
    // therefore lead to nothing, though the socket is still open.
    assert.equal(home.viewInReach(madeBy), false);
    events.emit('amx:event', { type: 'steerwright_note', text: 'after' } as never);
    socket.send('{"t":"invoke","id":1,"channel":"amx:cards:list","args":[]}');
    // Listened for before anything is awaited, so that the close can't come unheard.
    const closed = once(socket, 'close');
    // It stays, and the home ends the line itself.
    if (isFrozen) setTimeout(() => socket.resume(), 200);
    assert.equal((await closed)[0], 4401);
    // The home is the same in both rounds, so an empty asked covers the frozen device as well.
    assert.deepEqual([heard, asked], [['welcome', 'unpaired'], []]);
    await assert.rejects(claimLink(link, { kind: 'view', name: 'Again' }), { refused: 'unknown' });
    assert.throws(() => devices.invite({ kind: 'view' }, { madeBy }), 'its request was still on its way');
  }
});

test('a home listens on for the last device that was removed, until that one knows', async (t) => {
  for (const isAway of [false, true]) {
    const world = await linkedHome(t);
    const grant = await pairedDevice(world);
    const before = linkedDevice(t, grant);
    await until(() => isIn(before));
    if (isAway) {
      await before.link.close();
      // The home must have noticed that the device is gone, or it could still tell it over the old
      // line.
      await until(() => !world.home.viewInReach(grant.deviceId));
    }
    world.devices.remove(grant.deviceId, { farewell: true });
    await world.home.settled();
    // The device that was away comes back with its old grant and learns of its removal only by
    // dialling.
    const device = isAway ? linkedDevice(t, grant) : before;
    await until(() => device.link.state().removed);
    await until(() => world.home.listening().length === 0);
  }
});

test('a device that leaves is told so at each click, and dials no more', async (t) => {
  const world = await linkedHome(t);
  // With another device paired the home keeps listening, so a dial after leaving would meet a
  // refusal and show up as a removal.
  await pairedDevice(world);
  const device = linkedDevice(t, await pairedDevice(world));
  await until(() => isIn(device));
  assert.deepEqual(await Promise.all([device.link.leave(), device.link.leave()]), [true, true]);
  await until(() => !isIn(device));
  // That no dial comes can't be polled for, so the test gives one time to happen.
  await sleep(200);
  // A home that refuses its key twice would read as one that removed it.
  assert.deepEqual([device.link.state().removed, device.caughtUp], [false, ['reload']]);
});

test('a page opens in the window that asked for it, else in the one that was used last', async (t) => {
  // Held in an object because each round puts in a new promise, and dispatch reads the one of that
  // round when it is called.
  const provider = { answers: Promise.withResolvers<void>() };
  const world = await linkedHome(t, {
    // Run as the actor who asked, so a page opened after the wait still belongs to that window.
    // The open further down runs outside any request and goes to the window used last.
    dispatch: (channel, _, actor) =>
      asActor(actor, async () => {
        if (channel !== 'amx:accounts:add') return;
        await provider.answers.promise;
        open();
      }),
  });
  const open = () => world.events.emit('amx:app:open-page', { url: 'https://example.com/' });
  const folder = testFolder(t);
  const door = await LocalDoor.open({
    ...{
      folder,
      run: { pid: 7, startedAt: '2026-12-31T00:00:00Z' },
      command: (_, response) => response.end(),
    },
    connected: (socket, stream) => world.home.adopt(socket, stream),
  });
  t.after(() => door.close());
  const own = { deviceId: '', kind: 'view', at: '', homeKey: '', key: '', cert: '' } as const;
  // One window comes through the local door and the other over a pairing; each asks in turn.
  const windows = [
    linkedDevice(t, own, { dial: async () => ({ socket: await dialLocalDoor(folder) }) }),
    linkedDevice(t, await pairedDevice(world)),
  ];
  await until(() => windows.every(isIn));
  const opened = () => windows.map(({ pushes }) => pushes.length);
  for (const [at, asker] of windows.entries()) {
    const before = opened();
    provider.answers = Promise.withResolvers();
    const adding = asker.link.invoke('amx:accounts:add', []);
    // Meanwhile the other one reads, as windows do after every change.
    await windows[1 - at]?.link.invoke('amx:cards:list', []);
    provider.answers.resolve();
    await adding;
    open();
    // Two pages: one opened within the request, one after it. The other window's read in between
    // must not make it the one used last.
    await until(() => opened()[at] === (before[at] ?? 0) + 2);
    assert.equal(opened()[1 - at], before[1 - at]);
  }
});

test('a home that can keep nothing lets its devices in', async (t) => {
  const world = await linkedHome(t);
  const grant = await pairedDevice(world);
  // A folder with something in it now stands where the file belongs, so writing that file fails.
  mkdirSync(join(world.folder, 'systems.json', 'taken'), { recursive: true });
  const device = linkedDevice(t, grant, { system: { system: 'linux', chip: 'x64' } });
  await until(() => isIn(device));
  assert.match(world.problems.join(), /what a device is could not be kept/);
});

test('a home whose port another program has listens at one other everywhere', async (t) => {
  // The type is written out because the initializer refers to world itself. That works since
  // addresses is called only later, and it then gives the port of that moment.
  const world: LinkedHome = await linkedHome(t, {
    addresses: () => [`[::1]:${world.devices.port}`],
  });
  const { port } = world.devices;
  // Takes the port on one address before the invitation makes the home listen.
  const other = createServer().listen(port, '127.0.0.1');
  t.after(() => other.close());
  await once(other, 'listening');
  world.devices.invite({ kind: 'view' });
  await world.home.settled();
  const { port: free } = world.devices;
  assert.notEqual(free, port);
  assert.deepEqual(world.home.listening(), [`127.0.0.1:${free}`, `[::1]:${free}`]);
});
