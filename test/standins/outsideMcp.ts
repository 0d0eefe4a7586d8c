import type { TestContext } from 'node:test';
import {
  type CallToolResult,
  createMcpHandler,
  type InputRequiredResult,
  inputRequired,
  McpServer,
} from '@modelcontextprotocol/server';
import { z } from 'zod';
import { OAuthServer } from './oauthServer.ts';
import { servedFetch } from './servedFetch.ts';

const HOUR_MS = 60 * 60_000;

/** A server of the newer revision on a port of this computer, with tools that a person would have, and a sign-in if wanted. */
export async function outsideMcp(
  context: Pick<TestContext, 'after'>,
  {
    signsIn = false,
    tools = registerNotes,
  }: {
    readonly signsIn?: boolean;
    readonly tools?: (server: McpServer, outside: OutsideMcp) => void;
  } = {},
): Promise<OutsideMcp> {
  const outside: OutsideMcp = {
    ...{ url: '', calls: [], requests: [], oauth: new OAuthServer() },
    during: async () => {},
    cutLines: () => {},
    changed: (uri) => handler.notify.resourceUpdated(uri),
  };
  const handler = createMcpHandler(
    () => {
      const server = new McpServer(
        { name: 'notes', version: '1.0.0' },
        {
          capabilities: { resources: { subscribe: true } },
          // Servers say that their lists hold for a while, and change them all the same.
          cacheHints: { 'tools/list': { ttlMs: HOUR_MS }, 'resources/list': { ttlMs: HOUR_MS } },
        },
      );
      tools(server, outside);
      return server;
    },
    { logger: {}, keepAliveMs: 0 },
  );
  context.after(() => handler.close());
  const { origin, cutLines } = await servedFetch(context, async (request) => {
    const { pathname, origin: asked } = new URL(request.url);
    const signIn = await outside.oauth.answer(request);
    if (signIn) return signIn;
    if (pathname !== '/mcp') return new Response(null, { status: 404 });
    outside.requests.push(request);
    if (signsIn && !outside.oauth.keyOf(request)) {
      const challenge = `Bearer resource_metadata="${asked}/.well-known/oauth-protected-resource/mcp"`;
      return new Response(null, { status: 401, headers: { 'www-authenticate': challenge } });
    }
    return handler.fetch(request);
  });
  return Object.assign(outside, { url: `${origin}/mcp`, cutLines });
}

export interface OutsideMcp {
  readonly url: string;
  /** Every call of a tool that ran, with what it was given. */
  readonly calls: { readonly tool: string; readonly input: unknown }[];
  readonly requests: Request[];
  readonly oauth: OAuthServer;
  /** What happens while a call runs, once it is on the list. */
  during: (tool: string) => Promise<void>;
  readonly cutLines: () => void;
  /** Tells whoever subscribed to a resource that it changed. */
  readonly changed: (uri: string) => void;
}

/** Reads, writes, and asks the person before it deletes. */
function registerNotes(server: McpServer, outside: OutsideMcp): void {
  const ran = async (tool: string, input: unknown, words: string): Promise<CallToolResult> => {
    outside.calls.push({ tool, input });
    await outside.during(tool);
    return { content: [{ type: 'text', text: words }] };
  };
  const text = z.object({ text: z.string() });
  server.registerTool(
    'read',
    { description: 'Reads a note.', inputSchema: text, annotations: { readOnlyHint: true } },
    async (input) => ran('read', input, `The note ${input.text}.`),
  );
  server.registerTool('write', { description: 'Writes a note.', inputSchema: text }, async (input) =>
    ran('write', input, 'Written.'),
  );
  server.registerTool(
    'delete',
    { description: 'Deletes a note.', inputSchema: text },
    async (input, { mcpReq }): Promise<CallToolResult | InputRequiredResult> => {
      const answer = mcpReq.inputResponses?.sure;
      if (answer !== undefined) return ran('delete', { ...input, answer }, 'Deleted.');
      const requestedSchema = z.object({ yes: z.boolean() });
      return inputRequired({
        requestState: `asked about ${input.text}`,
        inputRequests: { sure: inputRequired.elicit({ message: `Delete ${input.text}?`, requestedSchema }) },
      });
    },
  );
  server.registerResource('today', 'notes://today', { description: 'Of today' }, async ({ href }) => ({
    contents: [{ uri: href, text: 'Buy apples' }],
  }));
}
