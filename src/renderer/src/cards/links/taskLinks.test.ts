/*
 * Checks which keys of a body become links, first through the pure filter, then through a
 * `TaskLinks` whose host is a closure over `board` and `fails`. The second test is one sequence:
 * each step builds on the keys looked up before it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LINKED_KEYS_MAX } from '../../frameRealm/limits.ts';
import { type LinkedTask, linkedKeys, TaskLinks } from './taskLinks.ts';

/**
 * Promise callbacks all run before an immediate, so the answer to a read has been taken in by
 * then.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

test('keys of tasks link in their order, but not the one of the record that names it', () => {
  const tasks = new Map([
    ['SCR-1', { id: 't1' }],
    ['SCR-2', { id: 't2' }],
  ]);
  const keys = ['SCR-2', 'UTF-8', 'SCR-1'];
  assert.deepEqual(
    linkedKeys(keys, (key) => tasks.get(key)),
    ['SCR-2', 'SCR-1'],
  );
  assert.deepEqual(
    linkedKeys(keys, (key) => tasks.get(key), 't1'),
    ['SCR-2'],
  );
});

test('a body follows the board, and asks once for what the board does not list', async () => {
  let board: Map<string, LinkedTask> | undefined;
  let fails = true;
  const read: string[][] = [];
  const told: (readonly string[])[] = [];
  const links = new TaskLinks(() => ({
    onBoard: board && ((key) => board?.get(key)),
    async read(keys) {
      if (fails) throw new Error('The home is away.');
      read.push([...keys]);
      return keys.includes('OLD-1') ? [{ key: 'OLD-1', id: 'old' }] : [];
    },
    tell: (keys) => told.push(keys),
  }));
  links.want(['NEW-1', 'OLD-1', 'UTF-8']);
  assert.deepEqual([read, told], [[], []], 'nothing is known before the board is');
  board = new Map();
  links.follow();
  await settled();
  // The failed read forgot its three keys, so the next `follow` asks for them again.
  fails = false;
  links.follow();
  await settled();
  board = new Map([['NEW-1', { id: 'new' }]]);
  links.follow();
  // Repeating it changes nothing: UTF-8 is remembered as no task, and the same links aren't told
  // twice.
  links.follow();
  await settled();
  assert.deepEqual(read, [['NEW-1', 'OLD-1', 'UTF-8']]);
  assert.deepEqual(told, [['OLD-1'], ['NEW-1', 'OLD-1']]);
  assert.equal(links.taskOf('OLD-1')?.id, 'old');
  // Another document begins without links.
  links.want(['NEW-1']);
  assert.deepEqual(told.at(-1), ['NEW-1']);
  // Three keys are already remembered, so the first round reads the maximum less three and later
  // rounds read none.
  for (let round = 0; round < 10; round += 1) {
    links.want(Array.from({ length: LINKED_KEYS_MAX }, (_, place) => `X${round}-${place}`));
  }
  assert.equal(read.flat().length, LINKED_KEYS_MAX, 'a script that names ever other keys is not followed');
});
