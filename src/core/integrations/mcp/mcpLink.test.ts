import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { outsideMcp } from '../../../../test/standins/outsideMcp.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { until } from '../../../../test/standins/until.ts';
import { AgentPrograms } from '../../processes/agentPrograms.ts';
import { IntegrationOutcomeUnknown } from '../integrationBinding.ts';
import { McpIntegration } from './mcpIntegration.ts';

test('a write that left is unknown and never sent again, whether the program dies, the line breaks or time runs out', async (context) => {
  const mcp = serversHere(context);
  const log = join(testFolder(context), 'calls');
  const program = join(process.cwd(), 'test/standins/notesProgram.ts');
  const outside = await outsideMcp(context);
  const own = await mcp.add({ name: 'Program', runs: `${process.execPath} ${program} ${log}` });
  const far = await mcp.add({ name: 'Address', runs: outside.url });
  const write = (id: string, text: string) =>
    mcp.call(id, 'write', { text }, { caller: { kind: 'steerwright' } });
  await assert.rejects(write(own, 'the last'), IntegrationOutcomeUnknown);
  assert.deepEqual(await write(own, 'another'), { text: 'Written.' });
  assert.equal(readFileSync(log, 'utf8'), 'the last\nanother\n');

  outside.during = async () => outside.cutLines();
  await assert.rejects(write(far, 'cut'), IntegrationOutcomeUnknown);
  const running = Promise.withResolvers<void>();
  outside.during = async () => {
    running.resolve();
    await new Promise(() => {});
  };
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const late = assert.rejects(write(far, 'late'), IntegrationOutcomeUnknown);
  await running.promise;
  context.mock.timers.tick(60 * 60_000);
  context.mock.timers.reset();
  await late;
  const sent = outside.calls.map(({ input }) => input);
  assert.deepEqual(sent, [{ text: 'cut' }, { text: 'late' }]);
});

test('what changed is told once, and nothing of a time in which nobody heard', async (context) => {
  const mcp = serversHere(context);
  const outside = await outsideMcp(context);
  const id = await mcp.add({ name: 'Notes', runs: outside.url });
  const look = (cursor?: string, filter = {}) => mcp.look(id, 'resource-changed', cursor, filter);
  const first = await look();
  assert.deepEqual(first.items, []);
  outside.changed('notes://today');
  const told = await until(async () => {
    const { items, cursor } = await look(first.cursor);
    return items.length > 0 && { items, cursor };
  });
  assert.deepEqual(
    told.items.map(({ summary }) => summary),
    ['notes://today changed'],
  );
  assert.deepEqual((await look(first.cursor, { uri: 'notes://other' })).items, []);
  assert.deepEqual((await look(told.cursor)).items, []);

  outside.cutLines();
  outside.changed('notes://today');
  const anew = await until(async () => {
    const { items, cursor } = await look(told.cursor);
    assert.deepEqual(items, []);
    return cursor !== told.cursor && cursor;
  });
  assert.notEqual(anew.split('.')[0], told.cursor.split('.')[0]);
});

test('a server that is asked how it is answers itself, with what it can do by now', async (context) => {
  const mcp = serversHere(context);
  let readOnlyHint = true;
  const outside = await outsideMcp(context, {
    tools: (server) =>
      server.registerTool('tidy', { annotations: { readOnlyHint } }, async () => ({ content: [] })),
  });
  const id = await mcp.add({ name: 'Notes', runs: outside.url });
  const effects = () => mcp.connections().flatMap(({ actions }) => actions.map(({ effect }) => effect));
  assert.deepEqual(effects(), ['reads']);
  readOnlyHint = false;
  await mcp.check(id);
  assert.deepEqual(effects(), ['changes']);
});

test('what stands in the way of a server is told in whole sentences', async (context) => {
  const folder = testFolder(context);
  const mcp = serversHere(context, folder);
  const words = (runs: string) => mcp.add({ name: 'Notes', runs }).then(String, ({ message }) => message);
  assert.equal(await words('true'), "The server's program ended before it answered.");
  const start = "The server's program did not start up. It said last: ";
  // Paths are those of a terminal.
  const missing = await words('ls ~/nowhere');
  assert.ok(missing.startsWith(start) && missing.includes(join(homedir(), 'nowhere')), missing);

  const file = join(folder, 'mcp.json');
  writeFileSync(file, '{"servers":[');
  const problem = `Your MCP servers can't be read, so none of them is there. Put ${file} right, or delete it to begin anew.`;
  assert.deepEqual(serversHere(context, folder).addable(), { problem });
});

/** Servers on a computer that keeps no secrets. */
function serversHere(context: TestContext, folder = testFolder(context)): McpIntegration {
  const programs = new AgentPrograms();
  const mcp = new McpIntegration({
    ...{ folder, programs, now: Date.now },
    keys: {
      offered: () => false,
      keepHidden: async () => undefined,
      forgetHidden: async () => true,
      programKeys: async () => [],
      release: async () => ({ kind: 'gone' }),
    },
  });
  context.after(async () => {
    await mcp.close();
    await programs.close();
  });
  return mcp;
}
