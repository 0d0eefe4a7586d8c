/*
 * Checks two promises of Shell: that the core's someoneHere service learns whether a person is at
 * this computer, and that a quit ends the core once, even while it is still starting. The first
 * test walks one shell through states that build on each other. The second holds the start of the
 * core back with a promise that it settles itself.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { testCore, testFolder, testHost } from '../../test/standins/testCore.ts';
import { Shell } from './shell.ts';

const testApp = (t: TestContext) => testHost(testFolder(t)).app;

test('someone is here while a window is in front, unless the screen is locked or the captain is on the phone', async (t) => {
  const core = await testCore(t);
  let now = 0;
  let locked = false;
  let idle = 0;
  const hearLock = new Set<() => void>();
  const presence = {
    get locked() {
      return locked;
    },
    idleMs: () => idle,
    onLock: (listener: () => void) => {
      hearLock.add(listener);
      return () => hearLock.delete(listener);
    },
  };
  const shell = new Shell({
    app: testApp(t),
    startCore: async () => core,
    tell: () => {},
    presence,
    now: () => now,
  });
  t.after(() => shell.dispose());
  const { someoneHere } = core.services;
  await shell.start();
  // The flag changes before the listeners are called, so that one that reads it finds the new
  // state.
  const lock = (isLocked: boolean) => {
    locked = isLocked;
    for (const hear of hearLock) hear();
  };
  // Shell subscribes to this event while it starts, so this has an effect only after
  // shell.start().
  const onPhone = (idleMs: number) => {
    idle = idleMs;
    core.events.emit('amx:window:captain-on-phone', {});
  };
  // Each step keeps the state that the one before left. The two phone steps mark the limit: 59,999
  // ms without input still counts as being here, 60,000 ms doesn't.
  const steps: readonly (readonly [string, () => void, boolean])[] = [
    ['at the start', () => {}, false],
    ['a window in front', () => shell.windowFront(true), true],
    ['locked', () => lock(true), false],
    ['unlocked', () => lock(false), true],
    ['on the phone, with this computer just used', () => onPhone(59_999), true],
    ['on the phone, with this computer left alone', () => onPhone(60_000), false],
    ['back in the window', () => shell.windowFront(true), true],
    ['another program in front', () => shell.windowFront(false), false],
  ];
  for (const [name, happen, here] of steps) {
    now += 1;
    happen();
    assert.deepEqual(someoneHere.any, here, name);
  }
});

test('a quit while the core starts waits for it, and ends it once', async (t) => {
  const core = await testCore(t);
  let ends = 0;
  const starting = Promise.withResolvers<typeof core>();
  const shell = new Shell({
    app: testApp(t),
    headless: true,
    startCore: () => starting.promise,
    tell: () => {},
  });
  const started = shell.start();
  let gone = false;
  const ended = shell.dispose().then(() => {
    gone = true;
  });
  // Promise callbacks that are ready run before setImmediate does, so gone would be true by now if
  // the quit didn't wait for the core.
  await new Promise(setImmediate);
  assert.equal(gone, false);
  starting.resolve({
    ...core,
    dispose: async () => {
      ends += 1;
    },
  });
  // The second dispose gets the promise that the first one left in the shell, so ends stays at 1.
  await Promise.all([started, ended, shell.dispose()]);
  assert.equal(ends, 1);

  // A failed start reaches whoever called start(), while dispose swallows it and still resolves.
  const failing = new Shell({
    app: testApp(t),
    headless: true,
    startCore: () => Promise.reject(new Error('no')),
    tell: () => {},
  });
  await assert.rejects(failing.start(), /^Error: no$/);
  await failing.dispose();
});
