import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type {
  HostKeychain,
  HostKeychainFailure,
  HostKeychainFind,
  HostKeychainQuery,
  HostKeychainRead,
  HostKeychainUnlockOutcome,
} from '../../host.ts';
import { credentialMarker } from './credential.ts';
import { keychainAccountName } from './keychainLogin.ts';
import { classifyKeychainValueError } from './keychainReason.ts';
import {
  type ClaudeStoreOptions,
  claudeCredentialStamp,
  isKeychainLocked,
  readClaudeStore,
} from './store.ts';

const folder = mkdtempSync(join(tmpdir(), 'claude-login-'));
after(() => rmSync(folder, { recursive: true, force: true }));

const NOW = 1_800_000_000_000;
const credential = (accessToken: string, expiresAt = NOW + 1) =>
  JSON.stringify({ claudeAiOauth: { accessToken, refreshToken: 'r', expiresAt, refreshTokenExpiresAt: 1 } });
const failed = (code?: number, message = 'No.'): HostKeychainFailure => ({
  outcome: 'failed',
  message,
  ...(code === undefined ? {} : { code }),
});
const value = (token: string): HostKeychainRead => ({ outcome: 'value', value: `${credential(token)}\n` });

/** A keychain that answers as told and notes each call, with "!" where a dialog was allowed. */
function keychainWith(answers: {
  find?: HostKeychainFind | ((query: HostKeychainQuery) => HostKeychainFind);
  read?: HostKeychainRead;
  unlock?: HostKeychainUnlockOutcome;
}) {
  const calls: string[] = [];
  const note = (call: string, { account = '', interactive }: HostKeychainQuery) =>
    calls.push(`${call} ${account}${interactive ? '!' : ''}`.trim());
  const keychain: HostKeychain = {
    findGenericPassword: async (query) => {
      note('find', query);
      assert.equal(query.service, 'Claude Code-credentials');
      const { find = { outcome: 'found', modifiedAt: 'm1' } } = answers;
      return typeof find === 'function' ? find(query) : find;
    },
    readGenericPassword: async (query) => {
      note('read', query);
      return answers.read ?? value('keychain');
    },
    ...('unlock' in answers && {
      unlockKeychain: async (query: HostKeychainQuery) => {
        note('unlock', query);
        return answers.unlock ?? { outcome: 'unlocked' };
      },
    }),
  };
  return { keychain, calls, answers };
}

/** A configuration folder of its own, with the login file when one is given. */
function login(file?: string) {
  const home = mkdtempSync(join(folder, 'home-'));
  const configDir = join(home, '.claude');
  mkdirSync(configDir);
  if (file !== undefined) writeFileSync(join(configDir, '.credentials.json'), file);
  const env = { HOME: home, USER: 'ada' };
  const read = async (options: ClaudeStoreOptions = {}) => {
    const answer = await readClaudeStore(configDir, { env, now: NOW, ...options });
    return answer.state === 'present'
      ? answer.auth.accessToken
      : (answer.state === 'unreadable' && answer.reason) || answer.state;
  };
  return { home, configDir, env, read };
}

test('a live file answers alone; an expired one gives way to the Keychain, and stands when that has none', async () => {
  const host = keychainWith({});
  const { keychain } = host;
  assert.equal(await login(credential('file')).read({ keychain }), 'file');
  assert.deepEqual(host.calls, []);
  assert.equal(await login(credential('file')).read({ keychain, preferKeychain: true }), 'keychain');
  assert.deepEqual(host.calls.splice(0), ['find ada', 'read ada']);
  const expired = credential('file', NOW);
  assert.equal(await login(expired).read({ keychain }), 'keychain');
  assert.equal(
    await login(expired).read({ keychain: keychainWith({ find: { outcome: 'absent' } }).keychain }),
    'file',
  );
  assert.equal(await login(expired).read(), 'file', 'an expired login is no sign-out');
  assert.equal(await login().read(), 'absent');
  assert.equal(await login('{"claude').read({ keychain }), 'unreadable');
  assert.equal(await login('{}').read(), 'absent');
});

test('an item that the client keyed on another name is found, and read under that name', async () => {
  const find = ({ account }: HostKeychainQuery): HostKeychainFind =>
    account ? failed(-25_300) : { outcome: 'found', account: 'lovelace' };
  const { keychain, calls } = keychainWith({ find });
  const { read } = login();
  assert.equal(await read({ keychain }), 'keychain');
  assert.deepEqual(calls, ['find ada', 'find', 'read lovelace']);
  await read({ keychain });
  assert.equal(calls.length, 6, 'an item without a date is never remembered');
  assert.equal(keychainAccountName({ USER: 'bad name with spaces!!' }), 'claude-code-user');
});

test('a remembered login spends no read, until it was rewritten or the person asks', async () => {
  const host = keychainWith({ unlock: { outcome: 'unlocked' } });
  const { keychain, calls } = host;
  const { read } = login();
  await read({ keychain });
  host.answers.find = { outcome: 'found', modifiedAt: 'm1', locked: true };
  assert.equal(await read({ keychain, now: NOW * 2 }), 'keychain');
  assert.equal(calls.filter((call) => call.startsWith('read')).length, 1);
  host.answers.find = { outcome: 'found', modifiedAt: 'm2' };
  await read({ keychain });
  await read({ keychain, fresh: true });
  await read({ keychain, allowPrompt: true });
  assert.deepEqual(
    calls.filter((call) => call.startsWith('read')),
    ['read ada', 'read ada', 'read ada', 'read ada!'],
  );
});

test('what the person declined is not asked again behind their back', async () => {
  for (const [read, reason] of [
    [failed(-128), 'keychain_access_denied'],
    [{ outcome: 'value', value: 'nonsense' }, 'keychain_unreadable'],
  ] as const) {
    const host = keychainWith({ read });
    const { keychain, calls } = host;
    const store = login();
    assert.equal(await store.read({ keychain }), reason);
    assert.equal(isKeychainLocked(store.configDir), true);
    assert.equal(await store.read({ keychain }), reason);
    assert.deepEqual(calls, ['find ada', 'read ada']);
    host.answers.read = value('keychain');
    assert.equal(await store.read({ keychain, allowPrompt: true }), 'keychain');
    assert.equal(isKeychainLocked(store.configDir), false);
  }
});

test('a background read never opens a dialog, and a locked keychain is unlocked only for the person', async () => {
  const locked: HostKeychainFind = { outcome: 'found', locked: true };
  const cases: readonly (readonly [Parameters<typeof keychainWith>[0], string, string, string])[] = [
    [
      { find: failed(-25_308) },
      'keychain_no_interactive_session',
      'keychain_no_interactive_session',
      'find ada',
    ],
    [
      { find: failed(undefined, 'It timed out.') },
      'keychain_prompt_timeout',
      'keychain_prompt_timeout',
      'find ada',
    ],
    [{ find: failed(44) }, 'keychain_unavailable', 'keychain_unavailable', 'find ada'],
    [
      { read: failed(-25_308) },
      'keychain_needs_grant',
      'keychain_no_interactive_session',
      'find ada,read ada!',
    ],
    [{ find: locked }, 'keychain_locked', 'keychain', 'find ada,read ada!'],
    [{ find: locked, read: failed(-128) }, 'keychain_locked', 'keychain_locked', 'find ada,read ada!'],
    [
      { find: locked, unlock: { outcome: 'unlocked' } },
      'keychain_locked',
      'keychain',
      'find ada,unlock ada!,read ada!',
    ],
    [
      { find: locked, unlock: { outcome: 'unlocked' }, read: failed(-128) },
      'keychain_locked',
      'keychain_access_denied',
      'find ada,unlock ada!,read ada!',
    ],
    [{ find: locked, unlock: failed(-128) }, 'keychain_locked', 'keychain_locked', 'find ada,unlock ada!'],
    [{ find: locked, unlock: failed(44) }, 'keychain_locked', 'keychain_locked', 'find ada,unlock ada!'],
    [{ find: locked, unlock: failed(-25_300) }, 'keychain_locked', 'absent', 'find ada,unlock ada!'],
    [
      { find: locked, unlock: failed(-25_308) },
      'keychain_locked',
      'keychain_no_interactive_session',
      'find ada,unlock ada!',
    ],
    [
      { find: locked, unlock: failed(undefined, 'The unlock helper exited (1) without an answer.') },
      'keychain_locked',
      'keychain_unavailable',
      'find ada,unlock ada!',
    ],
  ];
  for (const [answers, inBackground, onRetry, retryCalls] of cases) {
    const { keychain, calls } = keychainWith(answers);
    const { read } = login();
    const name = JSON.stringify(answers);
    assert.equal(await read({ keychain }), inBackground, name);
    assert(!calls.splice(0).join().includes('!'), name);
    assert.equal(await read({ keychain, allowPrompt: true }), onRetry, name);
    assert.equal(calls.join(), retryCalls, name);
  }
});

test('only a report of the Keychain by its own number counts as one', () => {
  const others = [{ code: '128' }, { code: 1 }, { code: 44, message: 'timed out' }, { stderr: 'timed out' }];
  for (const failure of [...others, new Error('permission denied'), null]) {
    assert.equal(classifyKeychainValueError(failure), 'keychain_unavailable', JSON.stringify(failure));
  }
});

test('a login is told by its ids and its last write, and its name comes from the client', async () => {
  const store = login(credential('file'));
  const identity = (emailAddress: string, rest: object = {}) =>
    JSON.stringify({ oauthAccount: { emailAddress, ...rest } });
  const read = () => readClaudeStore(store.configDir, { env: store.env, now: NOW });
  writeFileSync(join(store.configDir, '.claude.json'), identity('never@example.com'));
  const unnamed = claudeCredentialStamp(await read());
  assert.deepEqual(Object.keys(unnamed), ['written']);
  writeFileSync(join(store.home, '.claude.json'), identity('ada@example.com', { accountUuid: 'a' }));
  const named = await read();
  assert.equal(named.state === 'present' && named.identity.label, 'ada@example.com');
  assert.match(claudeCredentialStamp(named).login ?? '', /^[0-9a-f]{16}$/);
  writeFileSync(join(store.configDir, '.config.json'), identity('older@example.com'));
  const older = await read();
  assert.equal(older.state === 'present' && older.identity.label, 'older@example.com');
  assert.deepEqual(claudeCredentialStamp({ state: 'absent' }), {});
  assert.equal(credentialMarker(undefined), undefined);
  assert.notEqual(
    credentialMarker({ accessToken: 'a' }),
    credentialMarker({ accessToken: 'a', expiresAt: 1 }),
  );
});
