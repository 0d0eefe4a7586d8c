/*
 * Checks that tools served over MCP look and behave as the in-process runtime's do. A real MCP
 * client talks to the server through a linked pair of in-memory transports, so requests take the
 * protocol's path without a process or a socket. One test compares the two listings, the other
 * sends calls that fit and calls that don't and watches which reach the app's handler.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js';
import { z } from 'zod';
import { piToolsOf } from '../pi/tools.ts';
import type { BoundTool } from '../tools/boundTool.ts';
import { GITHUB_READ_TOOL, GITHUB_WRITE_TOOL } from '../tools/codeHostTools.ts';
import { bindTools, crewmateTool } from '../tools/crewmateTool.ts';
import { toolServer } from './toolServer.ts';

/** Reaches the tools as the client does: over MCP. */
async function connect(tools: readonly BoundTool[]): Promise<Client> {
  const [ours, theirs] = InMemoryTransport.createLinkedPair();
  const client = new Client({ name: 'test', version: '1.0.0' });
  // Both ends connect together, since the client's side is done only when the server has answered
  // its handshake.
  await Promise.all([toolServer(tools).connect(ours), client.connect(theirs)]);
  return client;
}

/**
 * Nullable, optional, union and record parameters are all in here, so that the comparison of
 * schemas covers more than plain strings.
 */
const REPORT = crewmateTool({
  name: 'report',
  label: 'Report',
  description: 'Tells the steerwright.',
  parameters: z.object({
    text: z.string().trim().min(1, 'text is required').describe('The words.'),
    card: z.string().nullable().optional(),
    effects: z
      .array(
        z.discriminatedUnion('kind', [
          z.object({ kind: z.literal('merge'), views: z.array(z.string()) }),
          z.object({ kind: z.literal('settle'), result: z.record(z.string(), z.unknown()).optional() }),
        ]),
      )
      .optional(),
  }),
  bind: ({ onReport }) => onReport && (({ text }, signal) => onReport({ text }, signal)),
});

test('both runtimes serve the same names, words and parameters, in the same order', async () => {
  const answer = async () => '';
  const tools = bindTools([REPORT, GITHUB_READ_TOOL, GITHUB_WRITE_TOOL], {
    onReport: answer,
    onGithubRead: answer,
    onGithubWrite: answer,
  });
  const listed = (await (await connect(tools)).listTools()).tools;
  const inProcess = piToolsOf(tools);
  // The lists are compared by position, so the order counts too. The trip through JSON drops keys
  // that are undefined, which a strict comparison would otherwise tell apart from missing ones.
  assert.deepEqual(
    listed.map(({ name, description, inputSchema }) => [
      name,
      description,
      JSON.parse(JSON.stringify(inputSchema)),
    ]),
    inProcess.map(({ name, description, parameters }) => [
      name,
      description,
      JSON.parse(JSON.stringify(parameters)),
    ]),
  );
});

test('a call that does not fit is refused before the app hears of it, and an error answer is marked', async () => {
  const heard: string[] = [];
  const tools = bindTools([REPORT], {
    onReport: async ({ text }) => {
      heard.push(text);
      if (text === 'fail') throw new Error('Not now.');
      return 'Noted.';
    },
  });
  const client = await connect(tools);
  const call = async (args: Record<string, unknown>) => {
    // A good answer carries no `isError`, hence the default.
    const { content, isError = false } = await client.callTool({ name: 'report', arguments: args });
    return [isError, JSON.stringify(content)] as const;
  };
  // In turn: text that is empty once trimmed, a number for a string, an unknown kind, and a
  // misspelled key. A plain zod object would silently drop the last, so its refusal has to be
  // asked for.
  const misfits = [
    { text: ' ' },
    { text: 'x', card: 3 },
    { text: 'x', effects: [{ kind: 'host', mode: 'x' }] },
    { text: 'x', efects: [] },
  ];
  for (const args of misfits) assert.equal((await call(args))[0], true, JSON.stringify(args));
  assert.deepEqual(heard, []);
  assert.match((await call({ text: 'done', card: null }))[1], /Noted\./);
  // What the handler throws comes back as an answer with its message; `callTool` itself doesn't
  // reject.
  const [isError, words] = await call({ text: 'fail' });
  assert.deepEqual([isError, words.includes('Not now.')], [true, true]);
});
