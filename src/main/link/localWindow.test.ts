/*
 * Puts a LocalWindow before a real local door in a test folder, with a linked home behind the door
 * and a stub core beside it. Both share the home's events, but a call over the link lands in the
 * home's list and a direct one in the stub's, which tells the ways apart. One test leads a window
 * through a push, a lost line, its return and a refusal; the other has a door that never answers.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { linkedHome } from '../../../test/standins/linkedDevice.ts';
import { PATIENCE_MS } from '../../../test/standins/patience.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { HomeOutOfReachError, HomeRefusalError } from '../../core/connection/linkErrors.ts';
import { dialLocalDoor, LocalDoor } from '../../core/connection/localDoor.ts';
import { LocalWindow } from './localWindow.ts';

/**
 * Looks every 5 ms until PATIENCE_MS is over. The error prints the source of the look, so a
 * timeout names the condition that was not met.
 */
async function until(look: () => unknown): Promise<void> {
  for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await sleep(5)) if (look()) return;
  throw new Error(`It never came: ${look}`);
}

async function localWindow(t: TestContext, options: { readyMs?: number; dial?: typeof dialLocalDoor } = {}) {
  const home = await linkedHome(t);
  const folder = testFolder(t);
  // A test can call this again for a second door in the same folder, which is where the window's
  // retries dial.
  const openDoor = async () => {
    const door = await LocalDoor.open({
      ...{ folder, run: { pid: 1, startedAt: '2026-12-31T00:00:00Z' } },
      connected: (socket, stream) => home.home.adopt(socket, stream),
      command: (_, response) => response.end(),
    });
    t.after(() => door.close());
    return door;
  };
  const door = await openDoor();
  const heard: string[] = [];
  const asked: string[] = [];
  let told = 0;
  const window = new LocalWindow({
    ...{ door: folder, readyMs: PATIENCE_MS, retryMs: [5], ...options },
    core: {
      events: home.events,
      dispatch: async (channel) => {
        asked.push(channel);
        return undefined as never;
      },
    },
    tell: (_, payload) => heard.push(JSON.stringify(payload)),
    placeChanged: () => {
      told += 1;
    },
    openPage: async () => {},
  });
  t.after(() => window.dispose());
  const say = (text: string) => home.events.emit('amx:event', { type: 'steerwright_note', text } as never);
  return { home, window, door, openDoor, heard, asked, say, told: () => told };
}

test('a window hears each push once and says when its line came back, until the door refuses it', async (t) => {
  let isRefused = false;
  const dial = (folder: string) =>
    isRefused ? Promise.reject(new HomeRefusalError('No.', 401)) : dialLocalDoor(folder);
  const { home, window, door, openDoor, heard, asked, say, told } = await localWindow(t, { dial });
  await window.start();
  say('one');
  await window.dispatch('amx:cards:list', []);
  assert.deepEqual([heard.length, home.asked.at(-1)?.[0], asked], [1, 'amx:cards:list', []]);
  assert.deepEqual([window.counts(), told()], [{}, 0], 'what it reads as it opens is no return');
  await window.dispatch('amx:plugins:mounts', [[]]);
  assert.deepEqual(asked, ['amx:plugins:mounts'], 'the core knows its windows apart');

  door.close();
  await assert.rejects(window.dispatch('amx:cards:list', []), HomeOutOfReachError);
  // Said while no door is open, so the home has to replay it over the next line. That makes the
  // second push heard, and a replay raises linkBack but not caughtUp.
  say('two');
  const next = await openDoor();
  await until(() => told() === 1 && heard.length === 2);
  assert.deepEqual(window.counts(), { linkBack: 1 });

  const log = t.mock.method(console, 'error', () => {});
  // Set before the door closes, so that the next dial already meets the refusal.
  isRefused = true;
  next.close();
  await until(() => told() === 2);
  assert.match(String(log.mock.calls[0]?.arguments[0]), /the local door refused the window/);
  // The refusal raises caughtUp without a new welcome: two welcomes still make one linkBack.
  assert.deepEqual(window.counts(), { caughtUp: 1, linkBack: 1 });
  await window.dispatch('amx:cards:list', []);
  say('three');
  // Three pushes heard for three said: a window that listened to both the link and the core would
  // have a fourth.
  assert.deepEqual([asked.at(-1), heard.length], ['amx:cards:list', 3]);
});

test('a window whose door never answers asks its core itself', async (t) => {
  const { window, asked, heard, say, told } = await localWindow(t, {
    readyMs: 20,
    // This dial never settles, so start() goes on only because readyMs runs out.
    dial: () => new Promise(() => {}),
  });
  await window.start();
  await window.dispatch('amx:cards:list', []);
  say('one');
  assert.deepEqual([asked, heard.length, told(), window.counts()], [['amx:cards:list'], 1, 0, {}]);
});
