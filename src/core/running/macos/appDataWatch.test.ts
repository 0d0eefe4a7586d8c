/*
 * Checks the privacy log's path from raw line to note on a task. The first test reads single lines
 * alone; the second feeds a watch several interleaved requests through a fake log reader and a
 * fake task lookup, both under the test's control.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import { type AppDataFacts, AppDataWatch } from './appDataWatch.ts';
import { readPrivacyLogLine } from './privacyLog.ts';

const SELF = 'app.ambrovex';
const logged = (eventMessage: string) => JSON.stringify({ eventMessage, processID: 181 });
const by = (role: string, identifier: string, pid: number) =>
  `${role}={TCCDProcess: identifier=${identifier}, pid=${pid}, auid=501, euid=501, binary_path=/usr/local/bin/x}`;
/** The lines of one request, in the log's order. */
const request = (
  id: string,
  { value = 2, service = 'kTCCServiceSystemPolicyAppData', responsible = SELF, pid = 7 } = {},
) => [
  logged(`AUTHREQ_CTX: msgID=${id}, function=TCCAccessRequest, service=${service}, preflight=no`),
  logged(
    `AUTHREQ_ATTRIBUTION: msgID=${id}, attribution={${by('responsible', responsible, 1)}, ${by('accessing', 'node', pid)}}`,
  ),
  logged(`AUTHREQ_SUBJECT: msgID=${id}, subject=${SELF},`),
  logged(`AUTHREQ_RESULT: msgID=${id}, authValue=${value}, authReason=4, error=(null)`),
];

test('each line of a request tells its part, and all others nothing', () => {
  const id = '4855.321';
  // The subject line has a message id too, but its kind is not one the reader knows, so it gives
  // `undefined`.
  assert.deepEqual(request(id).map(readPrivacyLogLine), [
    { kind: 'context', request: id, service: 'kTCCServiceSystemPolicyAppData' },
    {
      ...{ kind: 'attribution', request: id },
      ...{ responsible: { identifier: SELF, pid: 1 }, accessing: { identifier: 'node', pid: 7 } },
    },
    undefined,
    { kind: 'result', request: id, answer: 'allowed' },
  ]);
  // In order: no JSON, JSON without `eventMessage`, JSON cut short, and `null`, which has no
  // fields to take apart.
  for (const line of ['Filtering the log data using "x"', '{"count":5,"finished":1}', '{"eventMes', 'null']) {
    assert.equal(readPrivacyLogLine(line), undefined);
  }
});

test("what a task's program asked of another app is noted with the system's answer, and nothing else is", async () => {
  const notes: (readonly [string, AppDataFacts['answer'], number])[] = [];
  let hear = (_line: string) => {};
  let stops = 0;
  const found = Promise.withResolvers<string>();
  const watch = new AppDataWatch({
    self: SELF,
    run: ({ line }) => {
      hear = line;
      return () => {
        stops += 1;
      };
    },
    // The lookup for 7 stays open until the test resolves it, 8 is answered at once, and other
    // numbers belong to no task.
    findTask: async (pid) => (pid === 7 ? found.promise : pid === 8 ? 't2' : undefined),
    note: (taskId, _, { answer, pid }) => notes.push([taskId, answer, pid]),
  });
  const [first = '', second = '', third = '', fourth = ''] = request('1.1');
  const others = [
    ...request('1.2', { pid: 8, value: 0 }),
    ...request('1.3', { service: 'kTCCServiceCamera' }),
    ...request('1.4', { responsible: 'com.example.editor' }),
    ...request('1.5', { pid: 9 }),
  ];
  // Request 1.1 begins before the others and gets its result after them, so its parts must be kept
  // apart by id.
  for (const line of [first, second, ...others, third, fourth]) hear(line);
  await settled();
  // Only 1.2 is noted so far: 1.3 asks for another service, 1.4 is held to another app, 1.5 has no
  // task, and 1.1 still awaits its lookup. Its `authValue` of 0 reads as refused.
  assert.deepEqual(notes, [['t2', 'refused', 8]]);
  found.resolve('t1');
  await settled();
  assert.deepEqual(notes.at(-1), ['t1', 'allowed', 7]);
  watch.stop();
  assert.equal(stops, 1);
});
