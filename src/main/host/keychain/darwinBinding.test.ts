import assert from 'node:assert/strict';
import { getRawPointer } from 'node:ffi';
import { test } from 'node:test';
import { darwinCustodyApi, darwinKeychainApi } from './darwinBinding.ts';
import { SecurityFramework, type SecurityFunctions } from './securityFramework.ts';

const KEYCHAIN = 11n;
const ITEM = 12n;

/** The frameworks' functions as the test says, each with the memory that it would fill, and all calls in order. */
function recorded(answers: Readonly<Record<string, (...args: Buffer[]) => unknown>> = {}) {
  const calls: string[] = [];
  const put = (memory: Buffer | undefined, address: bigint) => void memory?.writeBigUInt64LE(address);
  const usual: typeof answers = {
    SecKeychainOpen: (_, made) => put(made, KEYCHAIN),
    SecKeychainGetStatus: (_, flags) => void flags?.writeUInt32LE(6),
    SecKeychainFindGenericPassword: (...args) => put(args[7], ITEM),
    SecKeychainItemCopyKeychain: (_, made) => put(made, KEYCHAIN),
    ...answers,
  };
  const functions = new Proxy({} as SecurityFunctions, {
    get:
      (_, name: string) =>
      (...args: Buffer[]) => {
        const plain = args.filter((arg) => typeof arg !== 'object').join(' ');
        calls.push(`${name.replace(/^Sec(?:Keychain)?/, '')} ${plain}`.trim());
        return usual[name]?.(...args) ?? 0;
      },
  });
  return { calls, framework: new SecurityFramework(functions) };
}

test('a keychain file is looked at in silence, unlocked only by its own path, and let go each time', () => {
  const statusOf = (answers: Parameters<typeof recorded>[0]) => {
    const { calls, framework } = recorded(answers);
    const status = darwinKeychainApi(framework).keychainStatus('/login.keychain-db');
    assert.equal(calls[0], 'SetUserInteractionAllowed 0');
    const isOpen = calls.includes('GetStatus 11');
    assert.equal(calls.at(-1) === 'CFRelease 11', isOpen, status);
    return status;
  };
  assert.equal(statusOf({}), 'locked', 'that it can be read and written says nothing');
  assert.equal(statusOf({ SecKeychainGetStatus: (_, flags) => void flags?.writeUInt32LE(7) }), 'unlocked');
  assert.equal(statusOf({ SecKeychainGetStatus: () => -25_294 }), 'absent');
  assert.equal(statusOf({ SecKeychainOpen: () => -25_295 }), 'unknown');
  assert.equal(statusOf({ SecKeychainSetUserInteractionAllowed: () => -1 }), 'unknown');

  const { calls, framework } = recorded({ SecKeychainUnlock: () => -128 });
  const { unlockKeychain } = darwinKeychainApi(framework);
  for (const path of ['login.keychain-db', '/tmp/passwords']) assert.equal(unlockKeychain(path), -50);
  assert.deepEqual(calls, []);
  assert.equal(unlockKeychain('/login.keychain'), -128);
  assert.deepEqual(calls, [
    ...['SetUserInteractionAllowed 1', 'Open /login.keychain', 'Unlock 11 0 0', 'CFRelease 11'],
  ]);
});

test('a value is read at its exact length, and what the system handed over goes back to it', async () => {
  const kept = Buffer.from('tökenand more');
  const { calls, framework } = recorded({
    SecKeychainFindGenericPassword: (...args) => {
      args[5]?.writeUInt32LE(6);
      args[6]?.writeBigUInt64LE(getRawPointer(kept));
      args[7]?.writeBigUInt64LE(ITEM);
    },
  });
  const api = darwinKeychainApi(framework);
  assert.deepEqual(api.readGenericPassword('Claude Code-credentials'), { status: 0, value: 'töken' });
  assert.deepEqual(calls, [
    ...['FindGenericPassword 23 0', `ItemFreeContent ${getRawPointer(kept)}`, 'CFRelease 12'],
  ]);
  calls.length = 0;
  const custody = darwinCustodyApi(framework, '/login.keychain-db', async () => ({ status: 0 }));
  const { status, bytes } = custody.read('Ambrovex Secrets', 'root');
  assert.deepEqual([status, Buffer.from(bytes ?? []).toString()], [0, 'töken']);
  assert.equal(calls.at(-1), 'CFRelease 11', 'only that one keychain is asked');

  const missing = recorded({ SecKeychainFindGenericPassword: () => -25_300 });
  const empty = darwinCustodyApi(missing.framework, '/login.keychain-db', custody.readOffThread);
  assert.deepEqual(empty.read('x', 'root'), { status: -25_300 });
  assert.equal(empty.write('x', 'root', Buffer.from('new')), 0);
  assert.ok(missing.calls.includes('AddGenericPassword 11 1 4 3'), missing.calls.join());
});

test("an item trusts Apple's own command only where its list names that program", () => {
  const trusts = (program: string) => {
    const path = Buffer.from(`${program}\0`);
    const put = (_: Buffer | undefined, made?: Buffer) => void made?.writeBigUInt64LE(21n);
    const { calls, framework } = recorded({
      ...{ SecKeychainItemCopyAccess: put, SecAccessCopyACLList: put, SecACLCopyContents: put },
      ...{ SecTrustedApplicationCopyData: put, CFArrayGetCount: () => 1n, CFArrayGetValueAtIndex: () => 22n },
      ...{ CFDataGetLength: () => BigInt(path.length), CFDataGetBytePtr: () => getRawPointer(path) },
    });
    const isTrusted = darwinKeychainApi(framework).claudeItemTrustsAppleTool('Claude Code-credentials');
    assert.equal(calls[0], 'SetUserInteractionAllowed 0');
    assert.equal(calls.filter((call) => call === 'CFRelease 21').length, 4);
    return isTrusted;
  };
  assert.deepEqual([trusts('/usr/bin/security'), trusts('/tmp/usr/bin/security')], [true, false]);
});
