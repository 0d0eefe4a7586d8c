import assert from 'node:assert/strict';
import { test } from 'node:test';
import { z } from 'zod';
import type { HostChildProcess, HostChildSpawner } from '../host.ts';
import { ReadingChild } from './readingChild.ts';

/** Children that answer by hand. */
function children() {
  const spawned: { sent: unknown[]; killed: boolean; say: (message: unknown) => void; exit: () => void }[] =
    [];
  const spawner: HostChildSpawner = {
    spawn(): HostChildProcess {
      const child = { sent: [] as unknown[], killed: false, say: (_: unknown) => {}, exit: () => {} };
      spawned.push(child);
      return {
        pid: spawned.length,
        postMessage: (message) => child.sent.push(message),
        onMessage: (listener) => {
          child.say = listener;
        },
        onExit: (listener) => {
          child.exit = () => listener(undefined);
        },
        kill: () => {
          child.killed = true;
        },
      };
    },
  };
  return { spawner, spawned };
}

function reader(timeouts = { openMs: 5_000, answerMs: 5_000 }) {
  const { spawner, spawned } = children();
  const child = new ReadingChild({ spawner, path: '/record.db', name: 'The reader', timeouts });
  return { spawned, child, ask: (request: string) => child.ask(request, z.string()) };
}

test('reads go to one child, one at a time, each with its own answer', async () => {
  const { spawned, ask, child } = reader();
  assert.equal(child.pid, undefined);
  const answers = [ask('a'), ask('b')];
  const [only] = spawned;
  assert.deepEqual(only?.sent, [{ type: 'open', path: '/record.db' }]);
  only?.say({ type: 'ready' });
  assert.deepEqual(only?.sent.slice(1), [{ type: 'query', id: 1, request: 'a' }]);
  only?.say({ type: 'answer', id: 1, answer: 'A' });
  only?.say({ type: 'answer', id: 1, answer: 'late' });
  only?.say({ type: 'answer', id: 2, answer: 'B' });
  assert.deepEqual(await Promise.all(answers), ['A', 'B']);
  const wrong = ask('c');
  only?.say({ type: 'answer', id: 3, answer: 7 });
  await assert.rejects(wrong);
  assert.equal(spawned.length, 1);
  child.dispose();
});

test('a child that stops takes only the read it ran with it', async () => {
  const { spawned, ask, child } = reader();
  const first = assert.rejects(ask('a'), /The reader stopped/);
  const second = ask('b');
  spawned[0]?.say({ type: 'ready' });
  spawned[0]?.exit();
  await first;
  spawned[1]?.say({ type: 'ready' });
  spawned[1]?.say({ type: 'answer', id: 2, answer: 'B' });
  assert.equal(await second, 'B');
  spawned[1]?.exit();
  assert.equal(spawned.length, 2, 'nothing waits, so nothing starts');
  child.dispose();
});

test('a child that does not start in time fails every read that waits for it', async () => {
  const { spawned, ask, child } = reader({ openMs: 20, answerMs: 20 });
  const waiting = [ask('a'), ask('b')].map((answer) => assert.rejects(answer, /did not start in time/));
  await Promise.all(waiting);
  assert.equal(spawned[0]?.killed, true);
  const slow = assert.rejects(ask('c'), /did not answer in time/);
  spawned[1]?.say({ type: 'ready' });
  await slow;
  child.dispose();
});

test('reads end with the reader, and later ones are refused', async () => {
  const { spawned, ask, child } = reader();
  const pending = [ask('a'), ask('b')].map((answer) => assert.rejects(answer, /shut down/));
  spawned[0]?.say({ type: 'ready' });
  child.dispose();
  await Promise.all(pending);
  assert.equal(spawned[0]?.killed, true);
  await assert.rejects(ask('c'), /unavailable/);
  assert.equal(spawned.length, 1);
});
