import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { type LookupFunction, Socket } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { outsideMcp } from '../../../../test/standins/outsideMcp.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { until } from '../../../../test/standins/until.ts';
import { isRecord } from '../../../shared/common/isRecord.ts';
import { AgentPrograms } from '../../processes/agentPrograms.ts';
import type { AppKeys } from '../../secrets/contract.ts';
import { McpIntegration } from './mcpIntegration.ts';
import { McpSignIns } from './mcpSignIns.ts';

test('a sign-in that is removed while Secrets is locked is forgotten later, and signs nobody in until then', async (context) => {
  const { keys, kept, lock } = lockedKeys();
  const folder = testFolder(context);
  // An earlier run had the same number, and was ended as it wrote.
  writeFileSync(join(folder, `mcp-sign-ins.json.${process.pid}.tmp`), '{"signIns":');
  // A new instance over the same folder and keys plays a restart of the app: files and Secrets
  // stay, access keys held in memory are lost.
  const start = () => new McpIntegration({ folder, keys, programs: new AgentPrograms(), now: Date.now });
  const outside = await outsideMcp(context, { signsIn: true });
  const mcp = start();
  // `Team=hidden` stands before an address, so it is read as a header, and its value goes to
  // Secrets as a key of its own beside the lasting one.
  const notes = { name: 'Notes', runs: `Team=hidden ${outside.url}` };
  const id = await mcp.add(notes, (signIn) =>
    signIn(new AbortController().signal, async (page) => {
      await fetch(outside.oauth.press(page));
    }),
  );
  // With Secrets shut, `release` yields no lasting key and `forgetHidden` answers false. So the
  // removal can revoke just the access key in memory, and the record stays under a `removed …` id.
  lock(true);
  await mcp.remove(id);
  await mcp.close();
  lock(false);
  // The key that was at hand is ended at once; the others lie in Secrets.
  assert.deepEqual([mcp.connections(), outside.oauth.revoked.length, kept.size], [[], 1, 2]);

  // It comes by the same id, and is asked to sign in all the same.
  await assert.rejects(start().add(notes), /Notes asks for a sign-in/);
  await start().moveKeys();
  // Once Secrets is open, the launch step catches up: the server has no key left, and both kept
  // values are gone.
  assert.deepEqual([outside.oauth.keys.size, kept.size], [0, 0]);
  const file = (name: string) => readFileSync(join(folder, name), 'utf8');
  assert.equal(file('mcp-sign-ins.json'), '{"signIns":[]}\n');

  // The app ends while the server is being added.
  outside.oauth.instead.set('/.well-known/oauth-authorization-server', () => new Promise(() => {}));
  const end = new AbortController();
  // Not awaited, as discovery hangs on the answer above that never comes. The header's key is in
  // Secrets by then, noted as loose because no saved server names it.
  const adding = start().add(notes, (signIn) => signIn(end.signal, async () => {}));
  await until(() => outside.oauth.heard.at(-1)?.endsWith('/oauth-authorization-server'));
  assert.equal(kept.size, 1);
  await start().moveKeys();
  assert.equal(kept.size, 0);
  // The store leaves `looseKeys` out when the list is empty, so the whole file can be compared
  // with this.
  assert.deepEqual(JSON.parse(file('mcp.json')), { servers: [] });
  end.abort(new Error('over'));
  await assert.rejects(adding, /over/);
});

test('a lasting key that works once is used once, whoever asks at the same time', async (context) => {
  const { keys, kept, lock } = lockedKeys();
  const outside = await outsideMcp(context, { signsIn: true });
  const { oauth } = outside;
  oauth.renewsLasting = true;
  let now = Date.now();
  const signIns = new McpSignIns({ folder: testFolder(context), keys, now: () => now });
  const { signal } = new AbortController();
  const target = { id: 'mcp-notes', name: 'Notes', url: outside.url, network: 'local' } as const;
  const signIn = async () => {
    const whole = { ...target, isSecretAddress: false, refused: undefined };
    const made = await signIns.make(whole, signal, async (page) => {
      await fetch(oauth.press(page));
    });
    await signIns.keep(target, made, signal);
  };
  // Two hours on, the held access key has to count as run out, or `key()` would return it without
  // a renewal.
  const later = () => {
    now += 2 * 60 * 60_000;
  };
  const keyOfLine = () => signIns.for('mcp-notes').key();
  await signIn();
  later();
  // A line that ends still speaks while the next one begins.
  const [one, other] = await Promise.all([keyOfLine(), keyOfLine()]);
  // Both calls share one renewal through `singleFlight`. Two separate ones would spend the same
  // lasting key twice, and the second would be refused.
  assert.equal(one, other);
  assert.ok(one && oauth.keys.has(one));

  // What Secrets couldn't take belongs to its own sign-in, and to no later one.
  later();
  // Secrets still gives keys out but takes none. The renewal succeeds, and its new lasting key
  // waits in memory under the old reference.
  lock(true, 'keep');
  await keyOfLine();
  lock(false);
  await signIn();
  // `keep` ends the replaced sign-in in the background, so the test waits until the server has
  // just the new access key and the new lasting one.
  await until(() => oauth.keys.size === 2);
  later();
  const renewed = await keyOfLine();
  assert.ok(renewed && oauth.keys.has(renewed));
  later();
  lock(true, 'keep');
  await keyOfLine();
  lock(false);
  await signIns.forget('mcp-notes', 'Notes', 'local');
  // The last renewal was not saved either, so `forget` has to revoke the key waiting in memory,
  // not the spent one that Secrets holds.
  assert.deepEqual([[...oauth.keys.values()].filter(({ kind }) => kind === 'lasting'), kept.size], [[], 0]);
});

test('a server in the captain’s network leads to nothing on this computer', async (context) => {
  standsAt(context, '10.0.0.5');
  const outside = await outsideMcp(context, { signsIn: true });
  const { port } = new URL(outside.url);
  const here = `http://127.0.0.1:${port}`;
  const { oauth } = outside;
  const metadata = '/.well-known/oauth-protected-resource/mcp';
  const mcp = new McpIntegration({
    ...{ folder: testFolder(context), keys: NO_KEYS, programs: new AgentPrograms(), now: Date.now },
    resolve: async (host) => [host === 'notes.test' ? '10.0.0.5' : host],
  });
  const opened: string[] = [];
  const add = () =>
    mcp.add({ name: 'Notes', runs: `http://notes.test:${port}/mcp` }, (signIn) =>
      signIn(new AbortController().signal, async (page) => {
        opened.push(page);
        await fetch(oauth.press(page, 'decline'));
      }),
    );
  // A first round with honest documents gets as far as the page. Without it, the refusals below
  // could come from a sign-in that never worked.
  await assert.rejects(add(), /was declined/);
  assert.equal(opened.length, 1);
  // `says` is replaced in each round, so one endpoint at a time points here. The `documents` round
  // names this computer as the authorization server, which is refused during discovery, before any
  // endpoint is checked.
  for (const named of ['authorization_endpoint', 'token_endpoint', 'registration_endpoint', 'documents']) {
    oauth.says = (own) => ({ ...own, [named]: `${here}/inside` });
    if (named === 'documents') {
      const resource = `http://notes.test:${port}/mcp`;
      oauth.instead.set(metadata, () => Response.json({ resource, authorization_servers: [here] }));
    }
    await assert.rejects(
      add(),
      /leads to 127\.0\.0\.1:\d+, where this server may not lead\. Nothing was opened/,
    );
  }
  // Still the one page from the declined round: the refusals came before the browser opened.
  assert.equal(opened.length, 1);
});

/** Secrets that a test locks, or only keeps from taking anything. */
function lockedKeys() {
  const kept = new Map<string, { readonly bytes: Buffer; readonly keptFor: string }>();
  let [isLocked, takesNone] = [false, false];
  let count = 0;
  const keys: AppKeys = {
    offered: () => true,
    keepHidden: async (label, value, { keptFor, replaces }) => {
      if (takesNone) return undefined;
      count += 1;
      // A replaced key stays under its reference, so `Notes-2` remains `Notes-2` with new bytes.
      // The count never goes back, so a forgotten reference isn't given out again.
      const ref = replaces ?? `${label}-${count}`;
      kept.set(ref, { bytes: Buffer.from(value), keptFor });
      return ref;
    },
    forgetHidden: async (ref) => {
      if (!isLocked) kept.delete(ref);
      return !isLocked;
    },
    // Undefined means that nobody can tell while locked, unlike an empty list.
    programKeys: async () =>
      isLocked ? undefined : [...kept].filter(([, { keptFor }]) => keptFor === 'program').map(([ref]) => ref),
    release: async (ref) => {
      const found = kept.get(ref);
      if (isLocked) return { kind: 'locked' };
      // The bytes are copied, so a caller that overwrites its array leaves the kept key whole.
      return found ? { kind: 'value', bytes: Uint8Array.from(found.bytes) } : { kind: 'gone' };
    },
  };
  // `lock(true)` shuts everything, `lock(true, 'keep')` stops just the taking, and `lock(false)`
  // opens both.
  const lock = (isShut: boolean, what: 'all' | 'keep' = 'all') => {
    takesNone = isShut;
    isLocked = isShut && what === 'all';
  };
  return { keys, kept, lock };
}

const NO_KEYS: AppKeys = {
  offered: () => false,
  keepHidden: async () => undefined,
  forgetHidden: async () => true,
  programKeys: async () => [],
  release: async () => ({ kind: 'gone' }),
};

/** Lines to this address lead here, once whoever opens them has let it pass. */
function standsAt(context: TestContext, address: string): void {
  // Taken before the mock is in place; read later, it would be the mock, calling itself without
  // end.
  const connect = Socket.prototype.connect;
  const here = (lookup: LookupFunction): LookupFunction => {
    return (host, options, answer) =>
      lookup(host, options, (error, found, family) => {
        // A lookup answers with a list when asked for all addresses, otherwise with one string,
        // and the replacement has to have the same shape.
        const isAll = Array.isArray(found);
        const isThere = isAll ? found.some((one) => one.address === address) : found === address;
        if (error || !isThere) answer(error, found, family);
        else answer(null, isAll ? [{ address: '127.0.0.1', family: 4 }] : '127.0.0.1', 4);
      });
  };
  context.mock.method(
    Socket.prototype,
    'connect',
    function (this: Socket, ...how: Parameters<typeof connect>) {
      // The platform's own calls come with their options in a list.
      const options: unknown = [how].flat(2)[0];
      // Changes the options in place, so the untouched `how` below carries the new lookup. The
      // caller's own lookup runs first and sees the private address; the swap follows its answer.
      if (isRecord(options) && isLookup(options.lookup))
        Object.assign(options, { lookup: here(options.lookup) });
      return connect.apply(this, how);
    },
  );
}

function isLookup(value: unknown): value is LookupFunction {
  return typeof value === 'function';
}
