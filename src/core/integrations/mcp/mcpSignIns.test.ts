import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { type LookupFunction, Socket } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { outsideMcp } from '../../../../test/standins/outsideMcp.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { isRecord } from '../../../shared/common/isRecord.ts';
import { AgentPrograms } from '../../processes/agentPrograms.ts';
import type { AppKeys } from '../../secrets/contract.ts';
import { McpIntegration } from './mcpIntegration.ts';

test('a sign-in that is removed while Secrets is locked is forgotten later, and signs nobody in until then', async (context) => {
  const kept = new Map<string, Buffer>();
  let isLocked = false;
  const keys: AppKeys = {
    offered: () => true,
    keepHidden: async (label, value, { replaces = `${label}-${kept.size}` }) => {
      if (isLocked) return undefined;
      kept.set(replaces, Buffer.from(value));
      return replaces;
    },
    forgetHidden: async (ref) => !isLocked && kept.delete(ref),
    programKeys: async () => [],
    release: async (ref) => {
      const bytes = kept.get(ref);
      if (isLocked) return { kind: 'locked' };
      return bytes ? { kind: 'value', bytes: Uint8Array.from(bytes) } : { kind: 'gone' };
    },
  };
  const folder = testFolder(context);
  const start = () => new McpIntegration({ folder, keys, programs: new AgentPrograms(), now: Date.now });
  const outside = await outsideMcp(context, { signsIn: true });
  const mcp = start();
  const notes = { name: 'Notes', runs: outside.url };
  const id = await mcp.add(notes, (signIn) =>
    signIn(new AbortController().signal, async (page) => {
      await fetch(outside.oauth.press(page));
    }),
  );
  isLocked = true;
  await mcp.remove(id);
  await mcp.close();
  isLocked = false;
  assert.deepEqual([mcp.connections(), outside.oauth.revoked, kept.size], [[], [], 1]);

  // It comes by the same id, and is asked to sign in all the same.
  await assert.rejects(start().add(notes), /Notes asks for a sign-in/);
  await start().moveKeys();
  assert.deepEqual([outside.oauth.keys.size, kept.size], [0, 0]);
  assert.equal(readFileSync(join(folder, 'mcp-sign-ins.json'), 'utf8'), '{"signIns":[]}\n');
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
  await assert.rejects(add(), /was declined/);
  assert.equal(opened.length, 1);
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
  assert.equal(opened.length, 1);
});

const NO_KEYS: AppKeys = {
  offered: () => false,
  keepHidden: async () => undefined,
  forgetHidden: async () => true,
  programKeys: async () => [],
  release: async () => ({ kind: 'gone' }),
};

/** Lines to this address lead here, once whoever opens them has let it pass. */
function standsAt(context: TestContext, address: string): void {
  const connect = Socket.prototype.connect;
  const here = (lookup: LookupFunction): LookupFunction => {
    return (host, options, answer) =>
      lookup(host, options, (error, found, family) => {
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
      if (isRecord(options) && isLookup(options.lookup))
        Object.assign(options, { lookup: here(options.lookup) });
      return connect.apply(this, how);
    },
  );
}

function isLookup(value: unknown): value is LookupFunction {
  return typeof value === 'function';
}
