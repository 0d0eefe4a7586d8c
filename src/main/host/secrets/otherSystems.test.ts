/*
 * Runs the Mac custody against a keychain that is a table in memory, and the Windows account
 * helpers against fixed answers, so neither system is needed. The table records its calls and the
 * very byte arrays it was handed, which lets the Mac test check how the keychain was reached as
 * well as what came back. The steps of that test share one table and build on each other, so their
 * order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type DarwinCustodyApi, darwinSecretCustody } from './darwinCustody.ts';
import { accountOf, parameterizedInterfaceId } from './windowsAccount.ts';

/** The login keychain's calls on a table, with what each was handed. */
function loginKeychain() {
  const items = new Map<string, Uint8Array>();
  const calls: string[] = [];
  const handed: Uint8Array[] = [];
  const state = { losesAnswer: false, isLocked: false };
  // A locked table answers the same whether or not the item exists. The test expects -25308 to
  // come out as locked and -25300 as absent.
  const read = (service: string, account: string) => {
    const bytes = items.get(`${service} ${account}`);
    if (state.isLocked) return { status: -25_308 };
    return bytes ? { status: 0, bytes: Uint8Array.from(bytes) } : { status: -25_300 };
  };
  const api: DarwinCustodyApi = {
    setUserInteractionAllowed: (allowed) => void calls.push(allowed ? 'may ask' : 'silent'),
    read: (service, account) => {
      calls.push('read');
      return read(service, account);
    },
    readOffThread: async (service, account) => {
      calls.push('read off thread');
      return read(service, account);
    },
    write: (service, account, bytes) => {
      // Keeps the caller's own array while the table gets a copy: zeroing by the custody then
      // shows up here and leaves the stored item whole.
      handed.push(bytes);
      items.set(`${service} ${account}`, Uint8Array.from(bytes));
      // Breaks off after the item is stored, so the change is made although the caller sees a
      // failure.
      if (state.losesAnswer) throw new Error('The call broke off.');
      return 0;
    },
    remove: (service, account) => (items.delete(`${service} ${account}`) ? 0 : -25_300),
  };
  return { api, items, calls, handed, state };
}

test('a Mac keeps each record as one item, and asks nobody by itself', async () => {
  const { api, items, calls, handed, state } = loginKeychain();
  const custody = darwinSecretCustody(api, { service: 'Ambrovex Secrets' });
  const root = new Uint8Array(32).fill(7);
  assert.deepEqual(await custody.read('root'), { kind: 'absent' });
  assert.equal(await custody.write('root', root), 'stored');
  assert.equal(await custody.write('authority-head', Buffer.from('{}')), 'stored');
  assert.deepEqual(await custody.read('root'), { kind: 'value', bytes: root });
  assert.ok(!calls.includes('may ask') && !calls.includes('read off thread'));
  state.losesAnswer = true;
  await assert.rejects(custody.write('root', new Uint8Array(32).fill(8)), /write outcome is unknown/);
  // Covers all three writes, the one that broke off included.
  assert.ok(handed.every((bytes) => bytes.every((byte) => byte === 0)));
  state.isLocked = true;
  assert.deepEqual(await custody.read('root'), { kind: 'locked' });
  assert.deepEqual([await custody.remove?.('root'), await custody.remove?.('root')], ['removed', 'absent']);
  assert.deepEqual([...items.keys()], ['Ambrovex Secrets authority-head']);

  // The table logs into this same array, so it is emptied to see the interactive read alone.
  calls.length = 0;
  await darwinSecretCustody(api, { service: 'x', interactive: true }).read('root');
  assert.deepEqual(calls, ['may ask', 'read off thread']);
  const none = darwinSecretCustody(undefined, { service: 'x' });
  assert.deepEqual(
    [await none.read('root'), await none.write('root', root)],
    [{ kind: 'unavailable' }, 'unavailable'],
  );
});

test('Windows checks the password of the account that its dialog named', () => {
  // Each row holds the parsed account, then the user and domain expected of it. A bare name gets
  // the domain '.', while a name with an @ leaves it empty.
  const cases = [
    [accountOf('MicrosoftAccount\\sam@example.com', ''), 'sam@example.com', 'MicrosoftAccount'],
    [accountOf('DESK\\sam', ''), 'sam', 'DESK'],
    [accountOf('sam@corp.example', ''), 'sam@corp.example', ''],
    [accountOf('sam', ''), 'sam', '.'],
    [accountOf('sam', 'CORP'), 'sam', 'CORP'],
  ] as const;
  for (const [account, user, domain] of cases) assert.deepEqual(account, { user, domain });
  assert.equal(
    parameterizedInterfaceId('pinterface({9fc2b0bb-e446-44e2-aa61-9cab8f636af2};b1)'),
    'cdb5efb3-5788-509d-9be1-71ccb8a3362a',
  );
});
