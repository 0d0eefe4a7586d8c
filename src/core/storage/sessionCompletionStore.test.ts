/*
 * Feeds session files to SessionCompletionStore and collects the completed calls that it delivers.
 * A file gets a header and pairs of call and result, is scanned, then grows, is replaced or is met
 * by a newly opened store. What was told, and under which sequence, shows how far reading had
 * come. The first file that a store's database meets counts as history and is passed over, so most
 * tests scan a bare header before the lines they care about.
 */
import assert from 'node:assert/strict';
import { appendFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { type CompletedCall, SessionCompletionStore } from './sessionCompletionStore.ts';

/**
 * Plain ASCII, like the pairs below, so a string's length is also its size in bytes where a test
 * passes it as a position.
 */
const HEADER = `${JSON.stringify({ type: 'session', version: 3, id: 's1' })}\n`;

const lines = (...entries: readonly object[]) =>
  entries.map((entry) => `${JSON.stringify(entry)}\n`).join('');
const text = (words: string) => [{ type: 'text', text: words }];

/** A call and its result as the in-process runtime writes them. */
function piPair(id: string, words = 'ok', isError = false): string {
  // The shared id ties the two lines together: one pair makes two lines but a single completion.
  const call = { type: 'toolCall', id, name: 'read', arguments: { path: 'a.md' } };
  return lines(
    { type: 'message', message: { role: 'assistant', content: [call] } },
    { type: 'message', message: { role: 'toolResult', toolCallId: id, content: text(words), isError } },
  );
}

/**
 * Each open closes the store before it and starts a new one on the same completions.db, which
 * plays a restart. The told list outlives them all, so a call delivered twice would show up twice.
 * The clock stands still at 5.
 */
function journal(t: TestContext) {
  const folder = testFolder(t);
  const told: CompletedCall[] = [];
  let store: SessionCompletionStore | undefined;
  const open = () => {
    store?.close();
    store = new SessionCompletionStore(join(folder, 'completions.db'), () => 5);
    return store;
  };
  // Looks the variable up when the test ends, so it closes whichever store was opened last.
  t.after(() => store?.close());
  const file = (name: string, content: string) => {
    const path = join(folder, name);
    writeFileSync(path, content);
    return path;
  };
  return { open, file, told, deliver: (call: CompletedCall) => told.push(call) };
}

test('a first activation reads no history, and a restart only what came since', async (t) => {
  const { open, file, told, deliver } = journal(t);
  const history = Array.from({ length: 100 }, (_, call) => piPair(`old-${call}`)).join('');
  const path = file('older.jsonl', HEADER + history);
  const first = open();
  await first.scan(path, deliver);
  // All counters stay at 0: the 100 old pairs are neither read nor fingerprinted.
  assert.deepEqual([first.work, told], [{ lines: 0, completions: 0, fingerprintBytes: 0 }, []]);

  appendFileSync(path, piPair('new'));
  const again = open();
  await again.scan(path, deliver);
  await again.scan(path, deliver);
  // Two lines and one completion are the new pair alone. The second scan of the unchanged file
  // adds nothing.
  assert.deepEqual([again.work.lines, again.work.completions], [2, 1]);
  const [call] = told;
  // The sequence starts at 1 because the passed-over history used up no numbers.
  assert.deepEqual(
    [call?.stream, call?.sequence, call?.source, call?.at, call?.fact.callId, call?.fact.failed],
    ['older.jsonl', 1, 'crewmate', 5, 'new', false],
  );
});

test('a later conversation is read from its beginning, also when it is met after a restart', async (t) => {
  const { open, file, told, deliver } = journal(t);
  // Uses up the role of first file, with the position at its end, so "x" is never told.
  await open().activate(file('first.jsonl', HEADER + piPair('x')), HEADER.length + piPair('x').length);
  const later = file('later.jsonl', HEADER + piPair('a') + piPair('b'));
  const store = open();
  // The same kind of call with the full size, yet this file is read from its start. The store was
  // opened anew in between, so it must know from its database that another file came first.
  await store.activate(later, statSync(later).size);
  await store.recover(deliver);
  assert.deepEqual(
    told.map(({ stream, fact }) => `${stream} ${fact.callId}`),
    ['later.jsonl a', 'later.jsonl b'],
  );
});

test('equal calls have equal digests, and each half is needed', async (t) => {
  const { open, file, told, deliver } = journal(t);
  const store = open();
  // Without this the next file would be the first one met, and its calls would pass as history.
  await store.scan(file('first.jsonl', HEADER), deliver);
  const picture = { type: 'base64', media_type: 'image/png', data: 'AAAA' };
  // Calls 1 and 2 have the same input and picture, and 3 differs only in its result. The last two
  // results yield nothing: one answers a call that was never made, and "lost" has no content.
  const path = file(
    'claude.jsonl',
    lines(
      { type: 'queue-operation', sessionId: 'c1' },
      {
        type: 'assistant',
        message: {
          role: 'assistant',
          content: ['1', '2', '3', 'lost'].map((id) => ({
            type: 'tool_use',
            id,
            name: 'mcp__ambrovex__look',
            input: { at: 'page' },
          })),
        },
      },
      {
        type: 'user',
        message: {
          role: 'user',
          content: [
            { type: 'tool_result', tool_use_id: '1', content: [{ type: 'image', source: picture }] },
            { type: 'tool_result', tool_use_id: '2', content: [{ type: 'image', source: picture }] },
            { type: 'tool_result', tool_use_id: '3', content: 'gone', is_error: true },
            { type: 'tool_result', tool_use_id: 'nobody asked', content: 'x' },
            { type: 'tool_result', tool_use_id: 'lost' },
          ],
        },
      },
    ),
  );
  await store.scan(path, deliver);
  const [one, other, failed, ...more] = told.map(({ fact }) => fact);
  assert.deepEqual(more, []);
  // With the id evened out the two facts match in full, digests included.
  assert.deepEqual({ ...one, callId: '2' }, other);
  // The tool's name is told without the mcp prefix and the server's name.
  assert.equal(one?.toolName, 'look');
  // The operation digest covers the call and not its outcome, so a failed call shares it with one
  // that succeeded.
  assert.equal(one?.operation, failed?.operation);
  assert.notEqual(one?.result, failed?.result);
  assert.equal(failed?.failed, true);
});

test('a torn line waits for its rest, and a replaced file is not told again', async (t) => {
  const { open, file, told, deliver } = journal(t);
  const store = open();
  const path = file('one.jsonl', HEADER);
  await store.scan(path, deliver);
  const pair = piPair('a');
  // The cut falls in the second line: the call is whole, but its result lacks its last ten
  // characters, the line break among them.
  appendFileSync(path, pair.slice(0, -10));
  await store.scan(path, deliver);
  assert.equal(told.length, 0);
  appendFileSync(path, pair.slice(-10));
  await store.scan(path, deliver);
  assert.equal(told.length, 1);

  // The path now leads to another file, whose content counts as read. So "b" is never told
  // although it is new, and "c", appended later, goes on with sequence 2.
  renameSync(file('cleaned.jsonl', HEADER + piPair('a') + piPair('b')), path);
  await store.scan(path, deliver);
  appendFileSync(path, piPair('c'));
  await store.scan(path, deliver);
  assert.deepEqual(
    told.map(({ sequence, fact }) => `${sequence} ${fact.callId}`),
    ['1 a', '2 c'],
  );
  // A file that doesn't exist must not make the scan reject.
  await store.scan(join(path, '..', 'missing.jsonl'), deliver);
});

test('a fact whose delivery failed comes again under its sequence, after a restart as well', async (t) => {
  const { open, file, told, deliver } = journal(t);
  const path = file('one.jsonl', HEADER);
  await open().scan(path, deliver);
  appendFileSync(path, piPair('a') + piPair('b'));
  // Takes the first call and throws on the second, so delivery breaks off between two facts of one
  // scan.
  const refuse = (call: CompletedCall) => {
    if (call.sequence === 2) throw new Error('not now');
    deliver(call);
  };
  await assert.rejects(open().scan(path, refuse), /not now/);
  // No path is given, so the store itself must know what is still owed. It tells only the second
  // call, under its old number; the first is not repeated.
  await open().recover(deliver);
  assert.deepEqual(
    told.map(({ sequence }) => sequence),
    [1, 2],
  );
});
