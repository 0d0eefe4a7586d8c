import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createDarwinKeychain, type DarwinKeychainApi, type KeychainPresence } from './darwinKeychain.ts';
import { answerKeychainRequest } from './keychainRequest.ts';
import { createProcessKeychain, KEYCHAIN_READ_INCOMPLETE_CODE } from './processKeychain.ts';

const CLAUDE = 'Claude Code-credentials';

/** The Security framework's calls, written down as they come. */
function recorder(presence: KeychainPresence, value: { status: number; value?: string }, trusts = true) {
  const calls: string[] = [];
  const api: DarwinKeychainApi = {
    setUserInteractionAllowed: (allowed) => void calls.push(allowed ? 'may ask' : 'silent'),
    presence: () => {
      calls.push('presence');
      return presence;
    },
    readGenericPassword: () => {
      calls.push('value');
      return value;
    },
    claudeItemTrustsAppleTool: () => trusts,
    words: (status) => `status ${status}`,
  };
  return { api, calls };
}

test('a Mac reads a password without a dialog that nobody asked for, and takes no failure for a missing one', async () => {
  const open = { status: 0, locked: false, keychain: '/login.keychain-db', account: 'sam' };
  const refused = { status: -25_308 };
  const cut = recorder(open, { status: 0, value: 'x' });
  const appleRead = async () => 'incomplete' as const;
  assert.deepEqual(
    await createDarwinKeychain(cut.api, { appleRead }).readGenericPassword({ service: CLAUDE }),
    {
      ...{ outcome: 'failed', message: 'The read did not finish.' },
    },
  );
  assert.deepEqual(cut.calls, ['silent', 'presence']);
  for (const [service, locked] of [
    [CLAUDE, true],
    [CLAUDE, undefined],
    ['Other', false],
  ] as const) {
    const { api, calls } = recorder({ status: 0, ...(locked !== undefined && { locked }) }, refused);
    const tool = () => assert.fail('the tool was asked');
    const read = await createDarwinKeychain(api, { appleRead: tool }).readGenericPassword({ service });
    assert.deepEqual(read, { outcome: 'failed', code: -25_308, message: 'status -25308' });
    assert.ok(!calls.includes('may ask'));
  }
  const gone = createDarwinKeychain(recorder({ status: -25_300 }, { status: -25_300 }).api);
  assert.deepEqual(await gone.findGenericPassword({ service: 'x', interactive: true }), {
    outcome: 'absent',
  });
  assert.deepEqual(await gone.readGenericPassword({ service: 'x' }), { outcome: 'absent' });
  assert.equal(
    (await createDarwinKeychain(undefined).findGenericPassword({ service: 'x' })).outcome,
    'failed',
  );
});

test('a keychain is unlocked only where the person asked for it', async () => {
  const unlocked: string[] = [];
  const unlock = async (path: string) => {
    unlocked.push(path);
    return 0;
  };
  const locked = recorder({ status: 0, locked: true, keychain: '/login.keychain-db' }, { status: 0 });
  const keychain = createDarwinKeychain(locked.api, { unlock });
  assert.deepEqual(await keychain.unlockKeychain({ service: 'x' }), {
    ...{ outcome: 'failed', code: -25_308, message: 'User interaction is not allowed.' },
  });
  assert.deepEqual([locked.calls, unlocked], [[], []]);
  assert.deepEqual(await keychain.unlockKeychain({ service: 'x', interactive: true }), {
    outcome: 'unlocked',
  });
  assert.deepEqual([locked.calls, unlocked], [['may ask', 'presence'], ['/login.keychain-db']]);

  const query = { service: 'x', interactive: false };
  for (const text of ['not json', JSON.stringify({ operation: 'unlock', query }), '{"operation":"find"}']) {
    assert.equal((await answerKeychainRequest(keychain, text)).outcome, 'failed');
  }
  assert.equal(locked.calls.length, 2);
});

test('each request has a process of its own, and only what it answered whole counts', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const asked: string[] = [];
  const children: { answer: (message?: unknown, code?: number) => void; killed: boolean }[] = [];
  const start = (request: string) => {
    asked.push(request);
    const heard: ((message: unknown) => void)[] = [];
    const exits: ((code: number | undefined) => void)[] = [];
    const child = {
      killed: false,
      answer: (message?: unknown, code: number | undefined = 0) => {
        if (message !== undefined) for (const hear of heard) hear(message);
        for (const exit of exits) exit(child.killed ? undefined : code);
      },
    };
    children.push(child);
    return {
      onMessage: (listener: (message: unknown) => void) => void heard.push(listener),
      onExit: (listener: (code: number | undefined) => void) => void exits.push(listener),
      kill: () => {
        child.killed = true;
      },
    };
  };
  const limits = { readTimeoutMs: 100, dialogTimeoutMs: 200 };
  const keychain = createProcessKeychain({ start, allowInteraction: true, ...limits });
  const query = { service: 'x', interactive: true };
  const both = [keychain.findGenericPassword(query), keychain.findGenericPassword(query)];
  children[0]?.answer({ outcome: 'absent' });
  assert.deepEqual(await Promise.all(both), [{ outcome: 'absent' }, { outcome: 'absent' }]);
  assert.deepEqual(asked, ['{"operation":"find","query":{"service":"x","interactive":false}}']);

  const unusable = [[undefined], [{ outcome: 'absent' }, 1], [{ outcome: 'value', value: 42 }]] as const;
  for (const [message, code] of unusable) {
    const read = keychain.readGenericPassword(query);
    children.at(-1)?.answer(message, code);
    const answer = await read;
    assert.equal(answer.outcome === 'failed' && answer.code, KEYCHAIN_READ_INCOMPLETE_CODE);
  }
  const hung = keychain.readGenericPassword(query);
  t.mock.timers.tick(100);
  assert.ok(children.at(-1)?.killed);
  children.at(-1)?.answer();
  assert.equal((await hung).outcome, 'failed');

  const dialog = keychain.unlockKeychain?.(query);
  t.mock.timers.tick(100);
  assert.equal(children.at(-1)?.killed, false);
  t.mock.timers.tick(100);
  children.at(-1)?.answer();
  assert.deepEqual(await dialog, {
    ...{ outcome: 'failed', message: 'The password dialog timed out without an answer.' },
  });
  const silent = createProcessKeychain({ start, allowInteraction: false, ...limits });
  assert.equal(silent.unlockKeychain, undefined);
  const background = silent.readGenericPassword(query);
  assert.match(asked.at(-1) ?? '', /"interactive":false/);
  children.at(-1)?.answer({ outcome: 'value', value: 'v' });
  assert.deepEqual(await background, { outcome: 'value', value: 'v' });
});
