import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { outsideMcp } from '../../../../test/standins/outsideMcp.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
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
