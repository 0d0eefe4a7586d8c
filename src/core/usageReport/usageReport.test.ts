import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { collectedNames, startCollector } from '../../../test/standins/collector.ts';
import type { UsageConnectionSave } from '../../shared/records/usageConnection.ts';
import { openInMemoryDatabase } from '../storage/database.ts';
import { type RecordedUsage, UsageStore } from '../storage/usage/usageStore.ts';
import { CompanyDestination } from './companyDestination.ts';
import { wordsIn } from './reportedCall.ts';
import { CONNECTION_SEND_MS, QUIT_SEND_MS, UsageConnection, withinQuit } from './usageConnection.ts';
import { type UsageReportDestination, UsageReporter } from './usageReporter.ts';

const KEY = 'canary-0123456789';
const CODEX: RecordedUsage = {
  taskId: 't1',
  accountId: 'codex',
  model: { provider: 'openai-codex', id: 'gpt-5.5' },
  at: 1_700_000_000_000,
  usage: { input: 1_200, output: 34, cost: 0.0123 },
};
const CLAUDE: RecordedUsage = {
  ...CODEX,
  accountId: 'claude',
  model: { provider: 'anthropic', id: 'claude-opus-5-5' },
};

/** The app's own part of Secrets. */
function appKeys() {
  const values = new Map<string, string>();
  const state = { offered: true, locked: false, kept: 0 };
  return {
    values,
    state,
    offered: () => state.offered,
    keepHidden: async (_: string, value: string | Uint8Array) => {
      if (state.locked) return undefined;
      state.kept += 1;
      values.set(`ref-${state.kept}`, String(value));
      return `ref-${state.kept}`;
    },
    forgetHidden: async (ref: string) => values.delete(ref),
    release: async (ref: string) => {
      const value = values.get(ref);
      if (state.locked) return { kind: 'locked' } as const;
      return value === undefined
        ? ({ kind: 'gone' } as const)
        : ({ kind: 'value', bytes: Buffer.from(value) } as const);
    },
  };
}

function connected(t: TestContext, hosts: Readonly<Record<string, readonly string[]>> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'usage-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const keys = appKeys();
  const warnings: string[] = [];
  const file = join(folder, 'usage-connection.json');
  const resolve = async (host: string) => hosts[host] ?? [];
  const connection = new UsageConnection({ file, keys, resolve, warn: (line) => warnings.push(line) });
  const save = (wanted: Partial<UsageConnectionSave>) =>
    connection.save({ endpoint: '', format: 'claude-code', headers: [], withWords: false, ...wanted });
  const reporter = reporterTo(() => connection.destinations());
  return { connection, save, keys, file, warnings, reporter };
}

function reporterTo(
  destinations: () => readonly UsageReportDestination[],
  warn: (line: string) => void = () => {},
) {
  return new UsageReporter({
    ...{ version: '1.2.3', destinations, warn },
    isClaudeClient: (accountId) => accountId === 'claude',
    turnWords: async () => ({ prompt: 'Mend it', reply: 'Aye' }),
  });
}

test('each call reaches each collector once, in the names that it reads', async (t) => {
  const [first, second] = [await startCollector(t), await startCollector(t)];
  const one = connected(t);
  const other = connected(t);
  await one.save({ endpoint: first.url, headers: [{ name: 'x-key', value: KEY }] });
  await other.save({ endpoint: second.url, format: 'standard', withWords: true });
  const reporter = reporterTo(() => [...one.connection.destinations(), ...other.connection.destinations()]);
  reporter.report(CODEX);
  reporter.hear({ type: 'tool_start', taskId: 't1', callId: 'c', toolName: 'bash' });
  reporter.hear({ type: 'tool_end', taskId: 't1', callId: 'c', toolName: 'bash', isError: true });
  await reporter.flush();
  await Promise.all([one.connection.stop(), other.connection.stop()]);
  assert.deepEqual(collectedNames(first.batches), [
    'claude_code.api_request',
    'claude_code.cost.usage',
    'claude_code.token.usage',
  ]);
  assert.deepEqual(collectedNames(second.batches), [
    'ambrovex.cost.usage',
    'chat gpt-5.5',
    'execute_tool bash',
    'gen_ai.client.token.usage',
  ]);
  assert.deepEqual(first.batches.map(({ path }) => path).toSorted(), ['/v1/logs', '/v1/metrics']);
  assert.equal(first.batches[0]?.headers['x-key'], KEY);
  for (const { batches } of [first, second]) {
    const text = JSON.stringify(batches.map(({ body }) => body));
    assert.equal(text.match(/"asDouble":0\.0123/g)?.length, 1, 'one point of the cost');
    assert(!text.includes(KEY));
    assert.equal(text.includes('Mend it'), batches === second.batches, 'only who asked for words has them');
  }
  assert.match(JSON.stringify(second.batches), /"status":\{"code":2\}/);
  assert.deepEqual(
    one.connection.view().answers.map(({ problem }) => problem),
    [null, null],
  );
});

test('what was said leaves without anything that could be a key', () => {
  const token = 'Zx81kQ'.repeat(5);
  const turns = [
    { id: '1', kind: 'user', text: `My key: ${KEY}. Mend the board` },
    { id: '2', kind: 'tool', text: 'a whole file' },
    { id: '3', kind: 'assistant', text: `Aye, with ${token}` },
  ] as const;
  assert.deepEqual(wordsIn(turns), {
    prompt: 'My [redacted credential] Mend the board',
    reply: 'Aye, with [redacted]',
  });
});

test('a refused save keeps what was, and no value ever lies in the file', async (t) => {
  const { connection, save, keys, file } = connected(t, {
    'tool.example': ['203.0.114.7'],
    'inner.example': ['10.0.0.7'],
    'meta.example': ['169.254.169.254'],
  });
  const headers = [{ name: 'Authorization', value: KEY }];
  const refusals = [
    [{ endpoint: 'ftp://tool.example' }, 'address'],
    [{ endpoint: 'https://anna:pass@tool.example' }, 'address'],
    [{ endpoint: 'http://inner.example' }, 'plain-http'],
    [{ endpoint: 'https://nowhere.example' }, 'not-found'],
    [{ endpoint: 'https://meta.example' }, 'destination'],
    [{ endpoint: 'https://tool.example', headers: [{ name: 'Host', value: 'x' }] }, 'header'],
    [{ endpoint: 'https://tool.example', headers: [{ name: 'x-a', value: 'a\r\nb: c' }] }, 'header'],
    [{ endpoint: 'https://tool.example', headers: [{ name: 'x-a' }] }, 'header-value'],
  ] as const;
  for (const [wanted, problem] of refusals) {
    assert.deepEqual(await save({ ...wanted, headers: [...('headers' in wanted ? wanted.headers : [])] }), {
      saved: false,
      problem,
    });
  }
  assert.equal(existsSync(file), false);
  assert.deepEqual(await save({ endpoint: 'https://inner.example', headers }), { saved: true });
  const [ref] = keys.values.keys();
  assert.deepEqual(await save({ endpoint: 'https://inner.example', headers: [{ name: 'authorization' }] }), {
    saved: true,
  });
  assert.deepEqual([...keys.values.keys()], [ref]);
  const moved = { endpoint: 'https://tool.example', headers: [{ name: 'Authorization' }] };
  assert.deepEqual(await save(moved), { saved: false, problem: 'header-value' });
  keys.state.locked = true;
  assert.deepEqual(await save({ endpoint: 'https://tool.example', headers }), {
    saved: false,
    problem: 'secrets-locked',
  });
  keys.state.locked = false;
  const { keepHidden } = keys;
  keys.keepHidden = async (label, value) => {
    if (label.endsWith('x-broken')) throw new Error('The disk is full.');
    return keepHidden(label, value);
  };
  const broken = [...headers, { name: 'x-broken', value: 'x' }];
  await assert.rejects(save({ endpoint: 'https://tool.example', headers: broken }), /disk is full/);
  assert.equal(connection.view().connection?.endpoint, 'https://inner.example');
  assert.deepEqual([...keys.values], [[ref, KEY]], 'the old address still has its key');
  assert(!readFileSync(file, 'utf8').includes(KEY));
  await save({ endpoint: 'https://tool.example', headers: [{ name: 'x', value: 'other' }] });
  assert.deepEqual([...keys.values.values()], ['other']);
  await connection.remove();
  assert.deepEqual([existsSync(file), keys.values.size, connection.destinations().length], [false, 0, 0]);
  keys.state.offered = false;
  assert.deepEqual(await save({ endpoint: 'https://tool.example', headers }), {
    saved: false,
    problem: 'no-secrets',
  });
});

test('what waits goes with new headers, and never to another reader, place or connection', async (t) => {
  const [first, second] = [await startCollector(t), await startCollector(t)];
  const { connection, save, reporter } = connected(t);
  const report = async () => {
    reporter.report(CODEX);
    await reporter.flush();
  };
  await save({ endpoint: first.url, headers: [{ name: 'x-key', value: 'old' }] });
  await report();
  await save({ endpoint: first.url, headers: [{ name: 'x-key', value: 'new' }] });
  await connection.stop();
  assert.deepEqual(
    first.batches.map(({ headers }) => headers['x-key']),
    ['new', 'new'],
  );
  const headers = [{ name: 'x-key' }];
  await save({ endpoint: first.url, headers, withWords: true });
  const changes = [
    // What was said waits there.
    () => save({ endpoint: first.url, headers }),
    () => save({ endpoint: first.url, format: 'standard' }),
    () => save({ endpoint: second.url, format: 'standard' }),
    async () => {
      await connection.remove();
      await save({ endpoint: second.url });
    },
  ];
  for (const change of changes) {
    await report();
    await change();
    await connection.stop();
  }
  assert.deepEqual([first.batches.length, second.batches.length], [2, 0]);
});

test('a report that is still being written reaches nobody that came meanwhile', async (t) => {
  const [first, second] = [await startCollector(t), await startCollector(t)];
  const { connection, save } = connected(t);
  await save({ endpoint: first.url, withWords: true });
  const said = Promise.withResolvers<{ readonly prompt: string; readonly reply: string }>();
  const reporter = new UsageReporter({
    ...{ version: '1.2.3', isClaudeClient: () => false, destinations: () => connection.destinations() },
    turnWords: () => said.promise,
  });
  reporter.report(CODEX);
  await save({ endpoint: second.url });
  said.resolve({ prompt: 'Mend it', reply: 'Aye' });
  await reporter.flush();
  await connection.stop();
  assert.deepEqual([first.batches.length, second.batches.length], [0, 0]);
});

test('a call is reported with what was said since the one before, or in its turn', async () => {
  const asked: unknown[] = [];
  const reporter = new UsageReporter({
    ...{ version: '1.2.3', isClaudeClient: () => false },
    destinations: () => [{ format: 'claude-code', withWords: true, post: async () => {} }],
    turnWords: async (...which) => void asked.push(which),
  });
  reporter.report(CODEX);
  reporter.report({ ...CODEX, at: CODEX.at + 5 });
  await reporter.flush();
  assert.deepEqual(asked, [
    ['t1', undefined, CODEX.at],
    ['t1', CODEX.at, CODEX.at + 5],
  ]);
});

test('new headers that come while the old ones are fetched take what waits along', async (t) => {
  const { url, batches } = await startCollector(t);
  const { connection, save, keys, reporter } = connected(t);
  await save({ endpoint: url, headers: [{ name: 'x-key', value: 'old' }] });
  const { release } = keys;
  const opened = Promise.withResolvers<void>();
  keys.release = async (ref) => {
    await opened.promise;
    return release(ref);
  };
  reporter.report(CODEX);
  await reporter.flush();
  const stopped = connection.stop();
  await save({ endpoint: url, headers: [{ name: 'x-key', value: 'new' }] });
  opened.resolve();
  await stopped;
  assert.deepEqual(
    batches.map(({ headers }) => headers['x-key']),
    ['new', 'new'],
  );
});

test('batches go out together after a while, later where Secrets are locked, and follow no redirect', async (t) => {
  const { url, batches, behaves, host } = await startCollector(t);
  const { connection, save, keys, reporter, warnings } = connected(t);
  await save({ endpoint: url, headers: [{ name: 'x-key', value: KEY }] });
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const [metrics] = connection.destinations();
  assert(metrics);
  reporter.report(CODEX);
  reporter.report(CLAUDE);
  await reporter.flush();
  keys.state.locked = true;
  t.mock.timers.tick(CONNECTION_SEND_MS);
  await new Promise((resolve) => setImmediate(resolve));
  assert.equal(batches.length, 0);
  keys.state.locked = false;
  t.mock.timers.reset();
  await connection.stop();
  assert.deepEqual(
    batches.map(({ body }) => Object.values(body).flat().length),
    [2, 2],
    'one body a signal',
  );
  behaves.as = 'moved';
  reporter.report(CODEX);
  await reporter.flush();
  await connection.stop();
  assert.equal(batches.length, 4);
  assert(batches.every(({ path }) => path !== '/elsewhere'));
  assert.deepEqual(warnings.toSorted(), [
    `[usage report] ${host} unreachable for a logs batch`,
    `[usage report] ${host} unreachable for a metrics batch`,
  ]);
  assert(!warnings.join().includes(KEY));
});

test("a collector that hangs holds up the app's end for its time and no longer", async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let isOver = false;
  const quit = withinQuit(new Promise(() => {})).then(() => {
    isOver = true;
  });
  t.mock.timers.tick(QUIT_SEND_MS - 1);
  await new Promise((resolve) => setImmediate(resolve));
  assert.equal(isOver, false);
  t.mock.timers.tick(1);
  await quit;
});

test('the ledger keeps its row whatever a destination does, and nothing is kept for one that comes later', async (t) => {
  const usage = new UsageStore(openInMemoryDatabase());
  const warnings: string[] = [];
  let destinations = (): readonly UsageReportDestination[] => {
    throw new TypeError('unreadable');
  };
  const reporter = reporterTo(
    () => destinations(),
    (line) => warnings.push(line),
  );
  usage.onRecord((used) => reporter.report(used));
  usage.record(CODEX);
  reporter.hear({ type: 'turn_failed', taskId: 't1', error: 'no' });
  assert.equal(usage.byTask('t1')[0]?.cost, 0.0123);
  assert.deepEqual(warnings, Array(2).fill('[usage report] skipped one update (TypeError)'));
  destinations = () => [];
  usage.record(CODEX);
  const { url, batches } = await startCollector(t);
  const { connection, save } = connected(t);
  await save({ endpoint: url });
  destinations = () => connection.destinations();
  await reporter.flush();
  await connection.stop();
  assert.equal(batches.length, 0);
});

test("a company's collector hears of the other models, where the app can report to it", async (t) => {
  const { url, batches, host } = await startCollector(t);
  const env = {
    CLAUDE_CODE_ENABLE_TELEMETRY: '1',
    OTEL_LOGS_EXPORTER: 'otlp',
    OTEL_METRICS_EXPORTER: 'otlp',
    OTEL_EXPORTER_OTLP_ENDPOINT: `${url}/otlp`,
    OTEL_EXPORTER_OTLP_METRICS_PROTOCOL: 'grpc',
    OTEL_EXPORTER_OTLP_HEADERS: 'authorization=Bearer%20abc',
    OTEL_RESOURCE_ATTRIBUTES: 'department=heron',
  };
  const company = (more: object = {}, allowed = true) =>
    new CompanyDestination({
      env: () => ({}),
      settings: () => ({ env: { ...env, ...more } }),
      costReportingAllowed: () => allowed,
      email: () => 'anna@example.com',
    });
  const setup = company();
  const reporter = reporterTo(() => setup.destinations());
  reporter.report(CODEX);
  reporter.report(CLAUDE);
  await reporter.flush();
  assert.deepEqual(
    batches.map(({ path, headers }) => [path, headers.authorization]),
    [['/otlp/v1/logs', 'Bearer abc']],
    "gRPC alone is left out, and so is what Claude's own client reports",
  );
  const told = JSON.stringify(batches);
  assert(told.includes('anna@example.com') && told.includes('heron'));
  for (const none of [
    company({ CLAUDE_CODE_ENABLE_TELEMETRY: '0' }),
    company({ OTEL_METRICS_EXPORTER: 'prometheus' }),
    company({}, false),
  ]) {
    assert.deepEqual(none.destinations(), []);
  }

  const own = connected(t);
  await own.save({ endpoint: url });
  assert.deepEqual(setup.hosts.allWork, [host]);
  assert.deepEqual(own.connection.destinations(setup.hosts), []);
  const unheard = company({ OTEL_EXPORTER_OTLP_LOGS_PROTOCOL: 'grpc' });
  assert.equal(own.connection.destinations(unheard.hosts).length, 1, 'nobody else reports there');
  const [beside] = own.connection.destinations(company({}, false).hosts);
  assert.equal(beside?.leavesOut, 'claude-client');
});
