/*
 * Drives an `Outbox` with hand-made deliveries, to show how messages are grouped and when
 * `settled` resolves. In the first test each delivery stays open until the test calls its
 * `arrive`, so what piles up behind a batch can be looked at. The second test lets the first
 * delivery fail and expects the next to go out regardless.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { Outbox } from './outbox.ts';

test('one pass leaves as one batch, the next collects while it is on its way, and waiting covers what was sent', async () => {
  const batches: { readonly text: string; readonly arrive: () => void }[] = [];
  const outbox = new Outbox(
    (text) => new Promise((arrive) => batches.push({ text, arrive: () => arrive(0) })),
  );
  const settled: string[] = [];
  const wait = (name: string) => outbox.settled().then(() => settled.push(name));
  const batch = async (place: number) => {
    // A batch leaves only after the sending pass has ended, and `setImmediate` comes after the
    // pending promise callbacks.
    await turn();
    return batches[place] ?? assert.fail(`no batch ${place}`);
  };

  wait('nothing sent');
  outbox.send(['push', 'a', 1]);
  outbox.send(['push', 'a', 2]);
  wait('first pass');
  const first = await batch(0);
  assert.equal(first.text, '[["push","a",1],["push","a",2]]');
  // Nothing is collecting at this point, so this waits for the batch under delivery.
  wait('on its way');
  outbox.send(['push', 'a', 3]);
  outbox.send(['answer', '1']);
  wait('second pass');
  await turn();
  assert.equal(batches.length, 1);
  assert.deepEqual(settled, ['nothing sent']);

  first.arrive();
  const second = await batch(1);
  assert.equal(second.text, '[["push","a",3],["answer","1"]]');
  assert.deepEqual(settled, ['nothing sent', 'first pass', 'on its way']);
  second.arrive();
  await turn();
  assert.equal(settled.at(-1), 'second pass');
});

test('a page that has gone loses its batch and holds up nothing', async () => {
  const texts: string[] = [];
  const outbox = new Outbox(async (text) => {
    texts.push(text);
    if (texts.length === 1) throw new Error('gone');
  });
  outbox.send(['push', 'a', 1]);
  await outbox.settled();
  outbox.send(['push', 'a', 2]);
  await outbox.settled();
  assert.deepEqual(texts, ['[["push","a",1]]', '[["push","a",2]]']);
});
