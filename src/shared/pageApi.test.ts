import assert from 'node:assert/strict';
import { test } from 'node:test';
import { INVOKE_CHANNELS, isWorkInvokeChannel, PUSH_CHANNELS } from './ipc.ts';
import { PAGE_API, PROGRAM_PUSHES } from './pageApi.ts';

function linesOf(table: object): readonly (readonly [name: string, channel: string])[] {
  return Object.entries(table).flatMap(([name, value]) =>
    typeof value === 'string' ? [[name, value] as const] : linesOf(value),
  );
}

test('a page has one method for each request that a window may send, and for each push it may hear', () => {
  const lines = linesOf(PAGE_API);
  const hears = ([name]: readonly [string, string]) => /^on[A-Z]/.test(name);
  const channels = (kept: typeof lines) => kept.map(([, channel]) => channel).toSorted();
  assert.deepEqual(
    channels(lines.filter((line) => !hears(line))),
    INVOKE_CHANNELS.filter((channel) => !isWorkInvokeChannel(channel)).toSorted(),
  );
  assert.deepEqual(
    [...channels(lines.filter(hears)), ...PROGRAM_PUSHES, 'amx:event', 'amx:events'].toSorted(),
    PUSH_CHANNELS.toSorted(),
  );
});
