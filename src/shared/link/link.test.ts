/*
 * Checks the text rules for what crosses between a home and other computers: dial addresses, task
 * and conversation ids, commits and frames. Every test calls the pure functions and schemas
 * directly, so none needs a connection or a folder on disk.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { joinDialAddress, splitDialAddress } from './dialAddress.ts';
import { clientFrameSchema } from './frames.ts';
import { placedStateSchema } from './placedSession.ts';
import { asked, commitSchema, placedTaskFolders } from './placedWork.ts';

test('an address is dialled only when it has a host and a port', () => {
  const cases = {
    'studio.local:4242': { host: 'studio.local', port: 4242 },
    '[fd00::12]:4242': { host: 'fd00::12', port: 4242 },
    '10.0.0.7:65535': { host: '10.0.0.7', port: 65_535 },
  };
  // Both directions must agree: splitting drops the brackets of `[fd00::12]`, and joining puts
  // them back because the host holds a colon.
  for (const [address, split] of Object.entries(cases)) {
    assert.deepEqual(splitDialAddress(address), split);
    assert.equal(joinDialAddress(split), address);
  }
  // Ports run from 1 to 65535, and a bare `fd00::12:4242` fails because only brackets tell the
  // host's colons from the port's.
  for (const none of [
    ...['studio:0', 'studio:65536', 'studio', 'studio:', ':4242', 'fd00::12:4242', '[studio.local]:4242'],
    ...['[fe80::1%en0]:4242', 'a b:1', '-studio:1', 'studio/x:1', 'me@studio:22', ' studio:1'],
  ])
    assert.equal(splitDialAddress(none), undefined, none);
});

test('the id of placed work names a folder, and nothing above it', () => {
  const folders = placedTaskFolders('/home/tasks', 'T_1-a');
  assert.equal(folders.work, '/home/tasks/T_1-a/work');
  assert.equal(placedTaskFolders('/home/tasks', 'T_1-a', '/trees').work, '/trees/T_1-a');
  for (const id of ['', '..', 'a/b', 'a.b', 'a'.repeat(65)]) {
    assert.throws(() => placedTaskFolders('/home/tasks', id), { message: `No task is named ${id}.` });
    // The call id is valid and `asked({})` adds no fields, so only the task id can cause the
    // refusal.
    assert.equal(asked({}).safeParse([{ task: id, callId: '1' }]).success, false);
  }
  assert.ok(commitSchema.safeParse('a'.repeat(64)).success);
  // 41 digits fall between the two allowed lengths, 40 and 64, and capitals are no digits here.
  for (const none of ['a'.repeat(41), 'A'.repeat(40)])
    assert.equal(commitSchema.safeParse(none).success, false);
});

test('a conversation on another computer has an id that leads to no other file', () => {
  const fits = (sessionId: string) => placedStateSchema.safeParse({ sessionId, streaming: false }).success;
  assert(fits('0195a7c2-1f0e-7c53-9d40-2f7a'));
  for (const none of ['', '..', '../other', 'a/b', 'a\\b', '.x']) assert(!fits(none), none);
});

test('a frame may say more than this version knows, and a refusal says why', () => {
  const hello = { t: 'hello', protocolVersion: '16.0.0', mood: 'fine' };
  assert.ok(clientFrameSchema.safeParse(hello).success);
  // `ok: false` selects the variant that requires `error`.
  assert.equal(clientFrameSchema.safeParse({ t: 'result', id: 1, ok: false }).success, false);
});
