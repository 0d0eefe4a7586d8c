import assert from 'node:assert/strict';
import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { StandInClaude } from '../../../../test/standins/claude/standIn.ts';
import { CLAUDE_CLIENT_FLOOR, checkClaudeClient, claudeClientIssueText } from './check.ts';
import { primeClaudeExecutable, resolveClaudeExecutable } from './find.ts';
import {
  claudeCatalogIsBuiltInPicker,
  claudeCatalogIsOutdated,
  claudeServedModels,
  readClaudeModelCatalog,
} from './modelCatalog.ts';
import { readClaudeClientVersion, runClaude } from './run.ts';
import { CLAUDE_CLIENT_MISSING_TEXT, claudeClientOutdatedText } from './words.ts';

const client = new StandInClaude();
const folder = mkdtempSync(join(tmpdir(), 'find-claude-'));
after(() => {
  client.remove();
  rmSync(folder, { recursive: true, force: true });
});

/** Runs with these variables in the app's own environment. */
async function within<Result>(
  env: Readonly<Record<string, string>>,
  run: () => Promise<Result>,
): Promise<Result> {
  const before = { ...process.env };
  Object.assign(process.env, env);
  try {
    return await run();
  } finally {
    process.env = before;
  }
}

test('the client is found by its setting alone, then on the search path, in the home and through the login shell', async () => {
  const at = (place: string) => {
    const bin = join(folder, place);
    mkdirSync(bin, { recursive: true });
    symlinkSync(client.executable, join(bin, 'claude'));
    return join(bin, 'claude');
  };
  const home = join(folder, 'home');
  const env = { HOME: home, PATH: join(folder, 'path') };
  const shell = join(folder, 'shell');
  writeFileSync(
    shell,
    `#!/bin/sh\necho "$1" >> '${shell}.asked'\nPATH='${join(folder, 'login')}' /bin/sh -c "$2"\n`,
  );
  chmodSync(shell, 0o755);

  assert.equal(resolveClaudeExecutable(env), undefined);
  const byShell = at('login');
  assert.equal(await primeClaudeExecutable({ ...env, SHELL: shell }), byShell);
  assert.equal(
    await primeClaudeExecutable({ ...env, SHELL: '/bin/false' }),
    byShell,
    'the shell is asked once',
  );
  const inHome = at('home/.local/bin');
  assert.equal(resolveClaudeExecutable(env), inHome);
  const onPath = at('path');
  assert.equal(resolveClaudeExecutable(env), onPath);
  const named = { ...env, AMBROVEX_CLAUDE_CLI: join(folder, 'nothing', 'here') };
  assert.equal(await primeClaudeExecutable(named), undefined);
  assert.deepEqual(await checkClaudeClient(named), { state: 'missing' });
  assert.equal(claudeClientIssueText({ state: 'missing' }), CLAUDE_CLIENT_MISSING_TEXT());
});

test('a client that is too old is told from one that is ready, and is asked again once it was replaced', async () => {
  const older = new StandInClaude(undefined, { version: '2.0.9' });
  const check = await checkClaudeClient(older.env);
  const floor = CLAUDE_CLIENT_FLOOR;
  assert.deepEqual(check, { state: 'outdated', executable: older.executable, version: '2.0.9', floor });
  assert.equal(claudeClientIssueText(check), claudeClientOutdatedText('2.0.9', floor));
  older.order({ version: '2.1.311' });
  assert.equal(await readClaudeClientVersion(older.executable), '2.0.9');
  writeFileSync(older.executable, `${older.script}\n`);
  assert.deepEqual(await checkClaudeClient(older.env), {
    state: 'ready',
    executable: older.executable,
    version: '2.1.311',
  });
  older.remove();
});

test('a client that tells no version is taken as it is, and is not asked again', async (t) => {
  const silent = new StandInClaude(undefined, { saysNothing: true });
  t.after(() => silent.remove());
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const ready = { state: 'ready', executable: silent.executable };
  const first = checkClaudeClient(silent.env);
  let isOver = false;
  void first.finally(() => {
    isOver = true;
  });
  while (silent.launches.length === 0) await nextTurn();
  for (let seconds = 0; !isOver; seconds += 1) {
    t.mock.timers.tick(seconds < 10 ? 1_000 : 0);
    await nextTurn();
  }
  assert.deepEqual([await first, await checkClaudeClient(silent.env)], [ready, ready]);
  assert.equal(silent.launches.length, 1);
});

test('a direct run passes its arguments as they are and names the app, whose own environment stays', async () => {
  const argument = "--literal=it's $HOME; not a command";
  const inherited = { ...client.env, CLAUDE_CODE_ENTRYPOINT: 'sdk-cli', ANTHROPIC_API_KEY: 'sk-person' };
  await within(inherited, async () => {
    const { code, stdout } = await runClaude(['auth', 'status', '--json', argument], client.configDir);
    assert.deepEqual([code, JSON.parse(stdout).loggedIn], [0, false]);
    assert.equal(process.env.CLAUDE_CODE_ENTRYPOINT, 'sdk-cli');
  });
  const launch = client.launches.at(-1);
  assert.equal(launch?.args.at(-1), argument);
  assert.equal(launch.env.CLAUDE_CODE_ENTRYPOINT, 'ambrovex');
  assert.equal(launch.env.ANTHROPIC_API_KEY, undefined);
});

test("the client's own list of models is read without a conversation", async () => {
  const models = [
    { value: 'default', displayName: 'Default', resolvedModel: 'claude-haiku-5-5' },
    { value: 'claude-haiku-5-5[1m]', displayName: 'Haiku 5.5 (1M)' },
    { value: 'claude-haiku-4-5-20251001', displayName: 'Haiku 4.5' },
    { value: 'claude-heron-6-1', displayName: 'Heron' },
  ];
  client.order({ models });
  const rows = await readClaudeModelCatalog({ executable: client.executable, env: client.env });
  assert.deepEqual(rows, models);
  assert.deepEqual(claudeServedModels(rows), [
    { id: 'claude-haiku-5-5', name: 'Claude Haiku 5.5' },
    { id: 'claude-haiku-4-5', name: 'Claude Haiku 4.5' },
    { id: 'claude-heron-6-1', name: 'Claude Heron 6.1' },
  ]);
  const args = client.launches.at(-1)?.args ?? [];
  assert(!args.some((arg) => /^--(model|session-id|resume)/.test(arg)));
  client.order({ failsToStart: 'No.' });
  await assert.rejects(readClaudeModelCatalog({ executable: client.executable, env: client.env }));
});

test('an old client that cannot name the newest models says nothing of the account', () => {
  const row = (value: string) => ({ value, displayName: value });
  const without = [row('claude-haiku-4-5')];
  const withNewest = [...without, row('claude-haiku-5-5')];
  assert.equal(claudeCatalogIsOutdated(without, '2.1.290'), true);
  assert.equal(claudeCatalogIsOutdated(withNewest, '2.1.290'), false);
  assert.equal(claudeCatalogIsOutdated(without, '2.1.293'), false);
  assert.equal(claudeCatalogIsOutdated(without, undefined), false);
  assert.equal(claudeCatalogIsBuiltInPicker([row('default'), row('opus')]), true);
  assert.equal(claudeCatalogIsBuiltInPicker(without), false);
});
