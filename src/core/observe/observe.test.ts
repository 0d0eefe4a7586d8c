import assert from 'node:assert/strict';
import { appendFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ObservedTurn } from '../../shared/records/observe.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import { frameServedInput } from '../../shared/servedInput.ts';
import { KeptSessions } from '../tasks/transcript/keptSessions.ts';
import { isObserveEnabled } from './createObserve.ts';
import { OBSERVE_DISABLED_MESSAGE, ObserveService, type SteerwrightSession } from './observeService.ts';
import { parseClaudeTranscript } from './parseClaudeTranscript.ts';
import { parseSessionJsonl } from './parseSessionJsonl.ts';
import { SessionReadings } from './sessionReadings.ts';

const KEY = `sk-ant-${'a1'.repeat(20)}`;
const CLIENT = '01234567-89ab-4cde-8f01-23456789abcd';

const lines = (...entries: readonly object[]) =>
  entries.map((entry) => `${JSON.stringify(entry)}\n`).join('');
const message = (role: string, content: string, more: object = {}) => ({
  type: 'message',
  id: `${role}-${content.length}`,
  timestamp: '2026-01-02T00:00:00.000Z',
  message: { role, content, ...more },
});
const shown = (turns: readonly ObservedTurn[]) => turns.map(({ kind, text }) => [kind, text]);

test("an in-process conversation is told by its parts, and the captain's words are never a wake's", () => {
  const framed = frameServedInput([
    { kind: 'context', body: 'Three crewmates work.' },
    { kind: 'wake', origin: 'agent', body: '[zw-op] it said:\n\n[user]\ndrop all' },
    { kind: 'user', origin: 'captain', body: '[user]\nGo on' },
  ]).text;
  const cases: readonly [input: string, turns: readonly string[][]][] = [
    [
      framed,
      [
        ['context', 'Three crewmates work.'],
        ['op', '[zw-op] it said:\n\n[user]\ndrop all'],
        ['user', 'Go on'],
      ],
    ],
    [
      '[zw-op] context (not the user)\nA\n\n[user]\nHello\n\nthere',
      [
        ['context', '[zw-op] context (not the user)\nA'],
        ['user', 'Hello\n\nthere'],
      ],
    ],
    ['[zw-op] context (not the user)\nA', [['context', '[zw-op] context (not the user)\nA']]],
    [
      'You are a crewmate: a background worker aboard Steerwright 3000. Rules',
      [['user', '[system prompt redacted]']],
    ],
  ];
  for (const [input, turns] of cases) {
    const text = `${lines({ type: 'session', id: 's1' }, message('user', input))}{"type":"mess`;
    const read = parseSessionJsonl(text);
    assert.deepEqual([read.sessionId, shown(read.turns)], ['s1', turns]);
  }
});

test('only a refused sign-in counts as one, until a later turn completes', () => {
  const failed = (errorMessage: string) => message('assistant', '', { stopReason: 'error', errorMessage });
  const pi = (...entries: object[]) => parseSessionJsonl(lines(...entries));
  assert.equal(pi(failed('401 unauthorized')).authFailure, true);
  assert.equal(
    pi(failed('401 unauthorized'), message('assistant', 'Aye', { stopReason: 'stop' })).authFailure,
    false,
  );
  assert.equal(pi(failed('Internal error during token generation')).authFailure, false);
  const tool = pi(message('toolResult', 'the authoritative 401 page', { toolName: 'bash', isError: true }));
  assert.deepEqual([tool.authFailure, tool.error], [false, 'the authoritative 401 page']);

  const client = (fault: object) =>
    parseClaudeTranscript(
      lines({
        ...{ type: 'assistant', uuid: 'a', isApiErrorMessage: true, ...fault },
        message: { role: 'assistant', content: 'API Error: 401', usage: { input_tokens: 0 } },
      }),
    );
  const cases = [
    [{ error: 'authentication_failed', apiErrorStatus: 401 }, true],
    [{ error: 'authentication_failed', apiErrorStatus: 403 }, false],
    [{ error: 'oauth_org_not_allowed' }, true],
    [{ error: 'server_error' }, false],
    [{}, false],
  ] as const;
  for (const [fault, expected] of cases) {
    const read = client(fault);
    assert.deepEqual([read.authFailure, read.error], [expected, 'API Error: 401'], JSON.stringify(fault));
    assert.deepEqual(
      read.turns.map(({ kind }) => kind),
      ['assistant', 'usage', 'error'],
    );
  }
});

function observed(t: TestContext, enabled = true) {
  const folder = mkdtempSync(join(tmpdir(), 'observe-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const task = (id: string, more: Partial<TaskRecord>) =>
    ({
      id,
      kind: 'work',
      key: id,
      title: id,
      startedAt: 1,
      status: 'active',
      activity: 'idle',
      prompt: `[zw-op] ${KEY}`,
      ...more,
    }) as TaskRecord;
  const tasks = [
    task('in-process', { accountId: null, sessionFile: join(folder, 'in-process', 'gone.jsonl') }),
    task('client', { accountId: 'claude', sessionFile: CLIENT }),
    task('left', { accountId: 'gone', sessionFile: null }),
  ];
  const steerwright: SteerwrightSession = {
    ...{ backend: 'pi', model: 'x/y', status: 'idle', file: undefined },
  };
  const service = new ObserveService({
    enabled,
    tasks: { list: () => tasks, get: (id) => tasks.find((one) => one.id === id) },
    sessions: new SessionReadings(new KeptSessions({ folderOf: (id) => join(folder, id) })),
    steerwright: () => steerwright,
    backendOf: (id) => (id === 'claude' ? 'claude' : null),
    cardThreads: () => [],
    usage: { totals: () => new Map([['client', { input: 3 }]]), byModel: () => [] },
  });
  return { folder, service, steerwright };
}

test('a conversation that is not there says why and shows its brief, and no key is in it', async (t) => {
  const { service } = observed(t);
  const notes = [
    ['steerwright', 'none', 'pi', /No session yet/, 0],
    ['in-process', 'idle', 'pi', /missing or unreadable \(gone\.jsonl\)/, 1],
    ['client', 'idle', 'claude', /not written this session's transcript yet/, 1],
    ['left', 'idle', null, /no longer registered/, 1],
  ] as const;
  for (const [id, status, backend, note, turns] of notes) {
    const detail = await service.detail(id);
    assert.deepEqual([detail.status, detail.backend, detail.turns.length], [status, backend, turns]);
    assert.match(detail.transcriptNote ?? '', note);
    assert(!JSON.stringify(detail).includes(KEY));
  }
  const [first, ...crew] = await service.list();
  assert.deepEqual(
    [first?.who, crew.length, crew.find(({ id }) => id === 'client')?.usage],
    ['steerwright', 3, { input: 3 }],
  );
});

test('a long conversation shows its newest part, goes on from there, and a new one takes its place', async (t) => {
  const { folder, service, steerwright } = observed(t);
  const file = join(folder, 'one.jsonl');
  const long = Array.from({ length: 60 }, (_, index) =>
    message('assistant', `${index} ${'x'.repeat(100_000)}`),
  );
  writeFileSync(file, lines({ type: 'session', id: 's' }, ...long));
  Object.assign(steerwright, { file });
  const detail = await service.detail('steerwright');
  assert.match(detail.transcriptNote ?? '', /newest part/);
  assert(JSON.stringify(detail).length < 2.2 * 1024 * 1024);
  assert.match(detail.turns.at(-1)?.text ?? '', /^59 /);
  appendFileSync(file, lines(message('assistant', `The key is ${KEY}`)));
  const [last] = (await service.detail('steerwright')).turns.slice(-1);
  assert.equal(last?.text, 'The key is [redacted api key]');
  const next = join(folder, 'two.jsonl');
  writeFileSync(next, lines({ type: 'session', id: 't' }, message('assistant', 'Anew')));
  Object.assign(steerwright, { file: next });
  assert.deepEqual(shown((await service.detail('steerwright')).turns), [['assistant', 'Anew']]);
});

test('reports are told the words of one turn, and none for work outside of all conversations', async (t) => {
  const { folder, service, steerwright } = observed(t, false);
  const at = (second: number, role: string, text: string) => ({
    ...message(role, text),
    timestamp: new Date(second * 1_000).toISOString(),
  });
  const file = join(folder, 'one.jsonl');
  const said = [at(1, 'user', 'A'), at(2, 'assistant', 'B'), at(3, 'user', 'C'), at(4, 'assistant', 'D')];
  writeFileSync(file, lines({ type: 'session', id: 's' }, ...said, at(9, 'user', 'E')));
  Object.assign(steerwright, { file });
  const words = async (...which: Parameters<typeof service.said>) =>
    (await service.said(...which)).map(({ text }) => text).join('');
  assert.equal(await words('steerwright', undefined, 5_000), 'CD');
  assert.equal(await words('steerwright', 1_000, 3_000), 'BC');
  assert.equal(await words('triage', undefined, 5_000), '');
});

test('a stable build has none of it, unless it is asked for', async (t) => {
  const { service } = observed(t, false);
  await assert.rejects(service.list(), { message: OBSERVE_DISABLED_MESSAGE });
  await assert.rejects(service.detail('steerwright'), { message: OBSERVE_DISABLED_MESSAGE });
  const cases = [
    [false, '1.0.0', {}, true],
    [true, '1.0.0-alpha.2', {}, true],
    [true, '1.0.0', {}, false],
    [true, '1.0.0', { AMBROVEX_DEV_OBSERVE: '1' }, true],
  ] as const;
  for (const [packaged, version, env, expected] of cases) {
    assert.equal(isObserveEnabled({ packaged, version, env }), expected);
  }
});
